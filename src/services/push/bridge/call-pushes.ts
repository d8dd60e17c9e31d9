import type { MessageCommands } from '@/core/message-commands';
import { serverTimeNow } from '@/core/server-clock';
import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { t } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { resolveSystemCallUi } from '@/platform/calls/system-call-ui';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import {
  callRefLink,
  sameCallRef,
  subscribeCallRefLinks,
} from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import type { AccountFacts } from '@/services/call/signals/push-delivery-stance';
import { routeIncomingCallHint } from '@/services/call/signals/route-incoming-call-hint';
import { isCallActive, isRinging, ringingCallKey } from '@/services/call/view/call-view-rules';
import { syncCallFromPush } from '@/services/push/call-sync-from-push';
import { holdWhile } from '@/services/push/hold-while';
import {
  handleCallPush,
  type CallPushPorts as ReceiverPorts,
} from '@/services/push/receive/call-push';
import { CALL_RINGING_TTL_MS, type PushEnvelope } from '@/services/push/receive/push-envelope';
import { senderDeviceHexFromRef } from '@/services/wire/message-ref';
import type * as Contacts from '@/state/contacts';
import type { CallNeighbours } from './call-neighbours';
import type { ChatSessions } from './chat-sessions';

const RING_HOLD_MARGIN_MS = 5000;

const nothing = async (): Promise<void> => {};

export interface CallPushPorts {
  messages: Pick<
    MessageCommands,
    'syncOffline' | 'pullPeerNow' | 'refreshRealtime' | 'ingestPushedCall'
  >;
  accountFacts(): Promise<AccountFacts>;
  ownerOfDevice(deviceHex: string): Promise<Did | null>;
  contacts: Pick<typeof Contacts, 'findContactByDid'>;
  sessions: Pick<ChatSessions, 'hasGroupNamed'>;
  mayCall(account: Did, did: Did): Promise<boolean>;
}

export type CallPushes = ReturnType<typeof createCallPushes>;

/**
 * Handles the pushes of calls. Each fetches the call's invite, shows a notification and rings. In
 * the foreground it shows none, because the call has its own screen. If call notifications are off
 * or the caller may not call the user, it neither shows one nor rings.
 */
export function createCallPushes(neighbours: CallNeighbours, ports: CallPushPorts) {
  const { appState, calls, invites, foreground, presenter, choices, callView } = neighbours;
  const { messages } = ports;
  const awaited = new Set<string>();

  const isOver = (ref: string): boolean => callEventIngress.hasTerminated(callRefLink(ref) ?? '');

  function ringingFor(ref: string): string | null {
    const key = ringingCallKey(callView());
    return key && neighbours.bannerCalls.mayBelongToCall(ref, key) ? key : null;
  }

  async function waitForRinging(waitMs: number, ref: string): Promise<string | null> {
    await holdWhile(() => !isOver(ref) && !ringingFor(ref), waitMs, [
      calls.subscribeCallState,
      invites.subscribePendingInvite,
      subscribeCallRefLinks,
      callEventIngress.subscribeHandover,
      callEventIngress.subscribeSuppressed,
    ]);
    if (!isOver(ref)) return ringingFor(ref);
    const press = incomingCallHints.peekMatchingAction(callRefLink(ref) ?? ref, sameCallRef);
    if (press) {
      incomingCallHints.withdraw(press.ref);
      console.log(`[push/voip] 终态先到,清掉已结束来电的待兑现意图 ${press.kind}`);
    }
    return null;
  }

  async function fetchFromStore(ref: string): Promise<void> {
    const device = senderDeviceHexFromRef(ref);
    const caller = device && (await ports.ownerOfDevice(device).catch(() => null));
    if (caller) await messages.pullPeerNow(caller);
    else console.log('[push/voip] 由 ref 反查不到主叫会话,走全量同步');
    await messages.syncOffline({ afterCurrent: true });
  }

  const loudPorts: ReceiverPorts = {
    now: serverTimeNow,
    previewLevel: choices.previewLevel,
    localPerson: ports.contacts.findContactByDid,
    presenter,
    startForeground: () =>
      foreground.begin({
        ...{ title: t('来电'), text: t('正在接通…') },
        ...{ withCamera: false, ringing: true },
      }),
    stopForeground: foreground.end,
    ringIncoming: calls.ringForIncomingPush,
    stopRinging: foreground.stopRing,
    async syncCall(ref, payload) {
      messages.refreshRealtime('call-push').catch(logFailure('[push/voip] 重连实时通道失败:'));
      await syncCallFromPush({
        ...{ ref, payload, fallback: fetchFromStore },
        ingest: messages.ingestPushedCall,
        refresh: messages.syncOffline,
      });
    },
    isCallActive: () => isCallActive(callView()),
    waitForRinging,
  };
  const withoutBanner = { ...loudPorts, presenter: { ...presenter, presentCall: nothing } };
  const silent = { ...withoutBanner, startForeground: nothing, ringIncoming: nothing };

  /**
   * Resolves when the phone no longer rings for the push. Until then, the system keeps the app
   * running.
   */
  async function holdWhileRinging({ ref, ts }: PushEnvelope): Promise<void> {
    const startedAt = ts || serverTimeNow();
    const maxMs = startedAt + CALL_RINGING_TTL_MS + RING_HOLD_MARGIN_MS - serverTimeNow();
    const rings = () => isRinging(callView());
    pushLog('call', 'info', 'push task held while ringing', { ctx: { ref: callTag(ref), maxMs } });
    await holdWhile(rings, maxMs, [calls.subscribeCallState, invites.subscribePendingInvite]);
    const ctx = { ref: callTag(ref), ringing: rings() };
    pushLog('call', 'info', 'push task released', { ctx });
  }

  /**
   * Shows the push's call and rings, if the settings allow that. Returns whether the call's invite
   * has arrived as well and the call is ringing.
   */
  async function takeIn(envelope: PushEnvelope, target: Did): Promise<boolean> {
    const { ref, ts: eventAt, kind, sender } = envelope;
    const endNative = (ended: string) => resolveSystemCallUi()?.end(ended, 'remote', true);
    const facts = await ports.accountFacts();
    // The store doesn't check who may invite the user to a meeting. So if the push names its
    // sender, it rings only if they may call the user, or have named one of the user's groups.
    const groupName = sender?.groupName;
    const isOfOwnGroup = () => !!groupName && ports.sessions.hasGroupNamed(groupName);
    // Whether the user is in the group is checked twice: if the push has just started the app, the
    // chats are only loaded between the two checks.
    const isAllowed =
      !sender || isOfOwnGroup() || (await ports.mayCall(target, sender.did)) || isOfOwnGroup();
    const isWanted = isAllowed && (await choices.wants('call', target));
    const hint = {
      ...{ ref, targetDid: target, eventAt, facts, source: 'unknown' },
      ...(sender && { callerDid: sender.did }),
      media: kind === 'call_video' ? 'video' : 'audio',
    } as const;
    if (routeIncomingCallHint(hint, { endNative }) === 'foreign') {
      console.log('[push/voip] 来电推送不归当前身份 —— 不进入推送窗口与业务状态');
      return false;
    }

    const isInFront = appState.current === 'active';
    if (!isWanted)
      console.log('[push/voip] 「通话」通知已关或对方无权呼叫 —— 不弹横幅,但来电照常处理');
    else if (isInFront) console.log('[push/voip] app 在前台 —— 只压横幅,铃与振动照常');
    const manner = isWanted ? (isInFront ? withoutBanner : loudPorts) : silent;
    const { ok, reason } = await handleCallPush(envelope, target, manner);
    if (!ok) {
      incomingCallHints.withdraw(ref);
      endNative(ref);
    }
    return reason === 'ringing';
  }

  return {
    async onCall(envelope: PushEnvelope, target: Did): Promise<void> {
      const { ref } = envelope;
      // The push may arrive twice, but must ring only once.
      if (awaited.has(ref)) return;
      awaited.add(ref);
      const rings = await takeIn(envelope, target).finally(() => awaited.delete(ref));
      if (rings && appState.current !== 'active') await holdWhileRinging(envelope);
    },

    /** The ids of the pushes that still wait for their call's invite. */
    awaitedRefs: (): string[] => [...awaited],
  };
}
