import type { MessageCommands } from '@/core/message-commands';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { appState } from '@/platform/app-state';
import { resolveSystemCallUi } from '@/platform/calls/system-call-ui';
import { sessionIdOf } from '@/services/account/conv-prefs/conv-session-id';
import type { AccountFacts } from '@/services/call/signals/push-delivery-stance';
import type { PushPresenter } from '@/services/push/notify/create-presenter';
import { pushPullTarget } from '@/services/push/pull-target';
import type { PushEnvelope } from '@/services/push/receive/push-envelope';
import type { PushReceivePorts } from '@/services/push/receive/push-receiver';
import { messageIdFromRef } from '@/services/wire/message-ref';
import type * as Accounts from '@/state/accounts';
import type * as Contacts from '@/state/contacts';
import type * as ConvPrefs from '@/state/conv-prefs';
import type { ChatSessions } from './chat-sessions';
import type { NotifyChoices } from './notify-choices';

/**
 * When a push wakes the app, a full sync also starts, which may take longer than the system lets
 * the app run. With this option, `pullForPush` fetches the push's conversation even during that
 * sync, and `syncOffline` runs a second full sync afterwards.
 */
const AFTERWARDS = { afterCurrent: true };

export interface PushIntakePorts {
  appState: Pick<typeof appState, 'current'>;
  accounts: Pick<typeof Accounts, 'listAccounts' | 'currentIdentity'>;
  accountFacts(): Promise<AccountFacts>;
  messages: Pick<MessageCommands, 'syncOffline' | 'pullForPush'>;
  /** Finds the owner of a device in the stored messages. */
  ownerOfDevice(deviceHex: string): Promise<Did | null>;
  sessions: ChatSessions;
  contacts: Pick<typeof Contacts, 'findContactByDid'>;
  convPrefs: Pick<typeof ConvPrefs, 'isConvMuted'>;
  choices: NotifyChoices;
  ledger: PushReceivePorts['ledger'];
  presenter: PushPresenter;
  syncBadge(): Promise<void>;
  fetchReadMarks(): Promise<void>;
  onCall: PushReceivePorts['onCall'];
}

export function createPushIntake(ports: PushIntakePorts): PushReceivePorts {
  const { messages, sessions, choices, ledger } = ports;

  /** Finds the conversation to fetch. Null if it is unknown, so that a full sync is needed. */
  async function targetOf(envelope: PushEnvelope) {
    const target = pushPullTarget(envelope);
    if (target?.kind !== 'peerByDevice') return target;
    const peerDid = await ports.ownerOfDevice(target.senderDeviceHex).catch(() => null);
    return peerDid && { kind: 'peer' as const, peerDid };
  }

  async function sessionOf(envelope: PushEnvelope): Promise<string | null> {
    const target = await targetOf(envelope);
    if (!target) return null;
    if (target.kind === 'group') return target.groupAddrHex;
    // This is calculated instead of looked up, because the message may be the first of its chat,
    // and the chats may not be loaded yet.
    return sessionIdOf(target, ports.accounts.currentIdentity()) ?? null;
  }

  async function pull(envelope: PushEnvelope): Promise<number | null> {
    const target = await targetOf(envelope);
    if (!target) return null;
    const merged = await messages.pullForPush(target, AFTERWARDS);
    if (merged === null) console.log('[push/targeted] 本地解析不到目标→全量');
    else console.log('[push/targeted] 定向拉取完成', { merged });
    return merged;
  }

  async function pullAll(envelope: PushEnvelope): Promise<number> {
    const merged = await messages.syncOffline(AFTERWARDS);
    // The messages of a new group can only be fetched with its key, which this sync may have
    // brought.
    return isForGroup(envelope) ? ((await pull(envelope)) ?? -1) : merged;
  }

  return {
    listDids: () => ports.accounts.listAccounts().map(({ did }) => did),
    activeDid: () => ports.accounts.currentIdentity(),
    accountFacts: ports.accountFacts,
    isForeground: () => ports.appState.current === 'active',
    previewLevel: choices.previewLevel,
    localPerson: ports.contacts.findContactByDid,

    async syncForPush(envelope) {
      // The user may be chatting on another device. Then the notifications of the messages that were
      // read there have to go. While the app is in front, it shows none.
      const isInFront = ports.appState.current === 'active';
      const readMarks = isInFront ? undefined : ports.fetchReadMarks();
      const pulled = await pull(envelope).catch(logFailure('[push] 定向拉取失败,退回全量同步:'));
      const merged = pulled ?? (await pullAll(envelope));
      await readMarks;
      await ports.syncBadge();
      return merged;
    },

    async isRead(envelope) {
      const sessionId = await sessionOf(envelope).catch(() => null);
      return sessions.isUnread(messageIdFromRef(envelope.ref) ?? '', sessionId) === false;
    },
    // Anyone can send a push in a contact's name. So in a 1:1 chat, other unread messages say nothing
    // about this one: if it only arrives later, it notifies by itself, which texts of groups don't.
    isUnread: (envelope, sessionId) =>
      sessions.isUnread(messageIdFromRef(envelope.ref) ?? '', sessionId) ??
      (isForGroup(envelope) && sessions.unreadIn(sessionId) > 0),

    sessionOf,

    isKindWanted: (envelope, did) => choices.wants(isForGroup(envelope) ? 'group' : 'dm', did),
    isMuted: ports.convPrefs.isConvMuted,

    onCall: ports.onCall,
    onUnroutableCall: ({ ref }) => resolveSystemCallUi()?.end(ref, 'remote', true),
    presenter: ports.presenter,
    ledger,
  };
}

const isForGroup = (envelope: PushEnvelope): boolean => pushPullTarget(envelope)?.kind === 'group';
