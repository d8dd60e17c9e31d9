import { serverTimeNow } from '@/core/server-time';
import { pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createSharedRuns } from '@/lib/shared-runs';
import type { attention } from '@/platform/attention';
import type { CallRecordNotice } from '@/services/chat/call-timeline';
import type { NotifLedger } from '@/services/push/notif-ledger';
import type { PushPresenter } from '@/services/push/notify/create-presenter';
import {
  type NotificationLabel,
  type NotificationSubject,
  notificationLabel,
} from '@/services/push/push-labels';
import type * as IncomingCaller from '@/services/push/receive/incoming-caller';
import { messageIdFromRef } from '@/services/wire/message-ref';
import type * as Chats from '@/state/chats';
import type * as ConvPrefs from '@/state/conv-prefs';
import type { ChatSessions } from './chat-sessions';
import type { NotifyChoices } from './notify-choices';

/** Older ones stay until their conversation is opened. */
const OWN_BANNER_MAX = 50;
/** What is older may have been read on another device, which sends no notice of that. */
const LIVE_MS = 60_000;
const READ_MARKS_WAIT_MS = 5000;

export interface MessageNotificationPorts {
  attention: Pick<typeof attention, 'isHere'>;
  chats: Pick<typeof Chats, 'refreshAccountConvPrefs'>;
  sessions: ChatSessions;
  convPrefs: Pick<typeof ConvPrefs, 'isConvMuted'>;
  callers: Pick<typeof IncomingCaller, 'lookUpIdentity'>;
  choices: NotifyChoices;
  ledger: Pick<NotifLedger, 'recordNotified' | 'clearSessionNotifications' | 'syncBadge'>;
  presenter: Pick<PushPresenter, 'present' | 'dismiss'>;
  /** Without one no push wakes the app, or tells of anything. */
  hasPushService: boolean;
}

/**
 * Notifies what the relay brings while the user is elsewhere, unless a push did it before. The number
 * on the app's icon is that of all unread messages.
 */
export function createMessageNotifications(ports: MessageNotificationPorts) {
  const { sessions, choices, ledger, presenter } = ports;
  /** Shown here, not for a push: they go as soon as the user is back. */
  const own = new Set<string>();
  const groupRuns = createSharedRuns<void>();
  let readMarks: { askedAt: number; come: Promise<unknown> } | undefined;

  const isInFront = (): boolean => ports.attention.isHere();
  const isLive = (ts = serverTimeNow()): boolean => serverTimeNow() - ts < LIVE_MS;

  /** A chat can also be read in the list, or on another device. */
  async function syncBadge(): Promise<void> {
    await ledger.syncBadge(sessions.totalUnread());
    await ledger.clearSessionNotifications((id, ref) => {
      // Of a message that a push has announced and that isn't here yet, nothing else would tell. One
      // that waited for its key may be a line of the app, which nobody has to read.
      const isUnread = sessions.isUnread(messageIdFromRef(ref) ?? '');
      return isUnread === false || (isUnread === true && sessions.isRead(id));
    });
    // Those that stand for a whole chat.
    for (const id of own) {
      if (sessions.isRead(id) && own.delete(id)) await presenter.dismiss(id).catch(() => {});
    }
  }

  /** After a sleep or a start, many messages come at once. */
  async function learnWhatWasRead(): Promise<void> {
    if (!isLive(readMarks?.askedAt ?? 0)) {
      const late = () => new Error(`${READ_MARKS_WAIT_MS}ms 内未完成`);
      const asked = ports.chats.refreshAccountConvPrefs(choices.me());
      const come = limitTime(asked, READ_MARKS_WAIT_MS, late);
      readMarks = {
        askedAt: serverTimeNow(),
        come: come.catch(logFailure('[push] 已读水位没能同步:')),
      };
    }
    await readMarks?.come;
  }

  async function dismissOwnBanners(): Promise<void> {
    if (own.size === 0) return;
    const refs = [...own];
    own.clear();
    for (const ref of refs) await presenter.dismiss(ref).catch(() => {});
    await syncBadge();
  }

  async function show(id: string, label: NotificationLabel): Promise<void> {
    own.add(id);
    const [oldest = ''] = own;
    if (own.size > OWN_BANNER_MAX) own.delete(oldest);
    await presenter.present(id, label).catch(logFailure('[push] 补通知失败:'));
    await syncBadge();
    // The user may have come back while it was being shown.
    if (isInFront()) await dismissOwnBanners();
  }

  async function notify(
    ref: string,
    peer: Did,
    subject: NotificationSubject,
    messageId: string,
  ): Promise<void> {
    const skip = (reason: string, details?: object) =>
      pushLog('notify', 'info', `realtime notify skipped: ${reason}`, { ctx: { ref, ...details } });

    if (isInFront()) return skip('foreground');
    const me = choices.me();
    const sessionId = sessions.withPeer(peer);
    if (sessionId && ports.convPrefs.isConvMuted(sessionId)) {
      return skip('conversation muted', { sid: sessionId.slice(0, 8) });
    }
    const category = subject.kind === 'msg' ? 'dm' : 'call';
    if (!(await choices.wants(category))) return skip(`category off: ${category}`);
    const isOld = !isLive(sessions.timeOf(messageId));
    if (isOld) await learnWhatWasRead();
    if (!(await ledger.recordNotified(ref, sessionId))) return skip('already notified by push');

    const label = await choices.labelFor(subject, await ports.callers.lookUpIdentity(peer));
    const isRead = sessions.isUnread(messageId) === false;
    if (isInFront() || isRead || choices.me() !== me) return skip('no longer wanted');
    pushLog('notify', 'info', '非前台收到实时消息，补一条通知', { ctx: { ref } });
    // As with groups: a night's messages are one notification for each chat.
    const isOneOfMany = isOld && !ports.hasPushService && subject.kind === 'msg';
    await show((isOneOfMany && sessionId) || ref, label);
  }

  async function notifyGroup(sessionId: string): Promise<void> {
    const me = choices.me();
    if (ports.convPrefs.isConvMuted(sessionId) || !(await choices.wants('group'))) return;
    if (!isLive(sessions.newestIn(sessionId))) await learnWhatWasRead();
    const displayName = sessions.groupName(sessionId);
    const label = notificationLabel({ kind: 'msg', displayName }, await choices.previewLevel(me));
    const isUnread = sessions.unreadIn(sessionId) > 0;
    if (isUnread && !isInFront() && choices.me() === me) await show(sessionId, label);
  }

  return {
    syncBadge,

    /** A message of a 1:1 chat has come. */
    notifyIncomingWhenBackground: ({
      peerDid,
      ref,
    }: {
      peerDid: Did;
      ref: string;
    }): Promise<void> => notify(ref, peerDid, { kind: 'msg' }, messageIdFromRef(ref) ?? ''),

    /**
     * A message of a group has come. Pushes tell of it where there are any. Elsewhere each group has one
     * notification, as many messages can come at once.
     */
    async notifyGroupWhenBackground(conversationId: string): Promise<void> {
      const sessionId = sessions.idOf(conversationId);
      if (ports.hasPushService || isInFront() || !sessionId) return;
      await groupRuns.run(sessionId, () => notifyGroup(sessionId));
    },

    /** A call is over and stands in its chat. */
    async notifyCallRecord({
      ref,
      notificationRef = ref,
      peerDid,
      message,
    }: CallRecordNotice): Promise<void> {
      await syncBadge();
      if (!sessions.isUnread(ref)) return;
      await notify(notificationRef, peerDid, { kind: 'call_record', text: message.text }, ref);
    },

    dismissOwnBannersOnForeground: dismissOwnBanners,

    /** Takes away the notifications of the conversation, whatever brought them. */
    async onEnterConversation(conversationId: string): Promise<void> {
      const sessionId = sessions.idOf(conversationId);
      if (sessionId) await ledger.clearSessionNotifications((id) => id === sessionId);
      await syncBadge();
    },
  };
}
