import { serverTimeNow } from '@/core/server-clock';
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

/**
 * How many of the notifications that the app itself has shown disappear when it is opened. Older
 * ones stay until their conversation is opened.
 */
const OWN_BANNER_MAX = 50;
/**
 * Messages that are older than this may already have been read on another device, which sends no
 * event for that. So the store is asked before the user is notified of them.
 */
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
  /** Without a push service, only the running app itself can notify the user. */
  hasPushService: boolean;
}

/**
 * Shows notifications for messages that arrive, live or pulled, while the user isn't looking at the
 * app, unless a push has already done so. Also keeps the number on the app's icon equal to the
 * number of unread messages.
 */
export function createMessageNotifications(ports: MessageNotificationPorts) {
  const { sessions, choices, ledger, presenter } = ports;
  /**
   * Notifications that were shown by the app and not by a push. They are removed when the user
   * returns.
   */
  const own = new Set<string>();
  const runs = createSharedRuns<void>();
  let readMarks: { askedAt: number; come: Promise<void> } | undefined;

  const isInFront = (): boolean => ports.attention.isHere();
  const isLive = (ts = serverTimeNow()): boolean => serverTimeNow() - ts < LIVE_MS;

  /**
   * Updates the number on the app's icon and removes the notifications of read messages, including
   * those that were read on another device.
   */
  async function syncBadge(): Promise<void> {
    await ledger.syncBadge(sessions.totalUnread());
    await ledger.clearSessionNotifications((id, { ref, messageId, at }) => {
      const isUnread = sessions.isUnread(messageId ?? messageIdFromRef(ref) ?? '', id);
      // A message that isn't in memory is either too old for that, or hasn't arrived yet. In the
      // second case its notification stays, because nothing else would tell the user about it.
      if (isUnread === undefined) return at <= sessions.readUntil(id);
      // A message that only reports a change, such as a group's new name, never counts as unread,
      // so its notification is removed.
      return !isUnread || sessions.isRead(id);
    });
    // Notifications about several messages have the id of their conversation, which `ledger`
    // doesn't know. So they are removed here.
    for (const id of own) {
      if (sessions.isRead(id) && own.delete(id)) await presenter.dismiss(id).catch(() => {});
    }
  }

  /** Fetches what the user has read on other devices. Never fails, and soon gives up. */
  const fetchReadMarks = (): Promise<void> =>
    runs.run('read marks', async () => {
      const late = () => new Error(`no answer within ${READ_MARKS_WAIT_MS} ms`);
      const asked = ports.chats.refreshAccountConvPrefs(choices.me());
      await limitTime(asked, READ_MARKS_WAIT_MS, late).catch(
        logFailure('[push] read marks not fetched:'),
      );
    });

  /**
   * Fetches what the user has read on other devices, before old messages are shown as
   * notifications. Many messages share one request, because they arrive together after the phone
   * was offline.
   */
  async function learnWhatWasRead(): Promise<void> {
    if (!isLive(readMarks?.askedAt ?? 0)) {
      readMarks = { askedAt: serverTimeNow(), come: fetchReadMarks() };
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
    await presenter.present(id, label).catch(logFailure('[push] 补通知失败:'));
    own.add(id);
    const [oldest = ''] = own;
    if (own.size > OWN_BANNER_MAX) own.delete(oldest);
    await syncBadge();
    // The user may have opened the app while the notification was being shown.
    if (isInFront()) return dismissOwnBanners();
    // If the user has read messages on another device, this marks them as read here. Their
    // notifications then disappear, because `syncBadge` is called when the chats change.
    void fetchReadMarks();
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
    const isOld = !isLive(sessions.timeOf(messageId, sessionId));
    if (isOld) await learnWhatWasRead();
    const label = await choices.labelFor(subject, await ports.callers.lookUpIdentity(peer));
    // Looking up the name can take seconds. The message is recorded only afterwards: if the system
    // ended the app in between, its push would find the record and show nothing.
    const details = { sessionId, messageId, at: sessions.timeOf(messageId, sessionId) };
    if (!(await ledger.recordNotified(ref, details))) return skip('already notified by push');

    const isRead = sessions.isUnread(messageId, sessionId) === false;
    if (isInFront() || isRead || choices.me() !== me) return skip('no longer wanted');
    pushLog('notify', 'info', '非前台收到实时消息，补一条通知', { ctx: { ref } });
    // Without a push service, the messages of a night arrive together, and each chat gets a single
    // notification for them.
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
    fetchReadMarks,

    /**
     * Notifies the user of a message in a 1:1 chat, unless they are looking at the app or a push
     * has already done so.
     */
    notifyIncomingWhenBackground: ({
      peerDid,
      ref,
    }: {
      peerDid: Did;
      ref: string;
    }): Promise<void> => notify(ref, peerDid, { kind: 'msg' }, messageIdFromRef(ref) ?? ''),

    /**
     * Notifies the user of new messages in a group. Does nothing if there is a push service, which
     * notifies by itself. Otherwise each group gets one notification, because many messages can
     * arrive at once.
     */
    async notifyGroupWhenBackground(conversationId: string): Promise<void> {
      const sessionId = sessions.idOf(conversationId);
      if (ports.hasPushService || isInFront() || !sessionId) return;
      await runs.run(sessionId, () => notifyGroup(sessionId));
    },

    /** Notifies the user of a call that has ended, if its record in the chat is unread. */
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

    /** Removes the conversation's notifications, including those of pushes. */
    async onEnterConversation(conversationId: string): Promise<void> {
      const sessionId = sessions.idOf(conversationId);
      if (sessionId) await ledger.clearSessionNotifications((id) => id === sessionId);
      await syncBadge();
    },
  };
}
