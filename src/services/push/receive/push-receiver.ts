import { pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { NamedPerson } from '@/lib/person-name';
import { pause } from '@/lib/wait';
import {
  type AccountFacts,
  mayPresentPush,
  pushDeliveryStance,
} from '@/services/call/signals/push-delivery-stance';
import { matchAccountOrSole } from '@/services/push/account-tag';
import type { PushData } from '@/services/push/fcm-channel';
import type { notifLedger } from '@/services/push/notif-ledger';
import type { PushPresenter } from '@/services/push/notify/create-presenter';
import type { PreviewLevel } from '@/services/push/notify-rules';
import { notificationLabel } from '@/services/push/push-labels';
import { receiptFailure, receiptRef, receiptTrace } from '@/services/relay/receipt-trace';
import { isCallKind, type PushEnvelope, parsePushEnvelope } from './push-envelope';
import { pushTitleName } from './push-title-name';

/**
 * The time limit for fetching messages, so that a slow network doesn't keep the woken app running.
 */
const SYNC_LIMIT_MS = 25_000;
/**
 * A store may list a message some seconds after its push. So a message that is missing is looked for
 * again after each of these pauses, before its notification counts as false.
 */
const LOOK_AGAIN_MS = [2000, 4000, 8000];

export interface PushReceivePorts {
  /** The identities between which the user can switch on this device. */
  listDids(): readonly Did[];
  activeDid(): Did | null;
  /**
   * Reads from storage who is signed in, because a process that was just started doesn't know it
   * yet.
   */
  accountFacts(): Promise<AccountFacts>;
  isForeground(): boolean;
  previewLevel(did: Did): Promise<PreviewLevel>;
  /**
   * Fetches the announced message. Returns -1 if messages may still be missing, otherwise the
   * number of new ones, which is always 0 for a group.
   */
  syncForPush(envelope: PushEnvelope, did: Did): Promise<number>;
  /** The conversation of the message. Null if this device can't tell which one it is. */
  sessionOf(envelope: PushEnvelope): Promise<string | null>;
  /** Whether the message has already arrived and was read. */
  isRead(envelope: PushEnvelope): Promise<boolean>;
  /**
   * Whether the message has arrived and is unread. If a group's message isn't in memory, whether the
   * group has unread messages.
   */
  isUnread(envelope: PushEnvelope, sessionId: string): boolean;
  localPerson(owner: Did, person: Did): Promise<NamedPerson | null>;
  /**
   * Users can turn off the notifications of group messages, or those of direct ones. Returns whether
   * those of this message's kind are on.
   */
  isKindWanted(envelope: PushEnvelope, did: Did): Promise<boolean>;
  isMuted(sessionId: string): boolean;
  onCall(envelope: PushEnvelope, did: Did): Promise<void>;
  /** Called if a call is for an identity that isn't on this device. */
  onUnroutableCall(envelope: PushEnvelope): void;
  presenter: Pick<PushPresenter, 'present'>;
  /** Knows which messages have already been notified, by push or over the relay. */
  ledger: Pick<typeof notifLedger, 'recordNotified' | 'attachSession' | 'withdraw'>;
}

export interface PushReceiveResult {
  handled: boolean;
  reason: string;
}

/**
 * Handles the pushes that the phone receives:
 *
 *     damaged, or for no identity on this device ──────────────> dropped
 *     a call ──────────────────────────────────────────────────> onCall
 *     not for the active identity ─────────────────────────────> dropped
 *     app in foreground, message read, or its kind is off ─────> sync
 *     notified before ─────────────────────────────────────────> dropped
 *     else ── shown ──> sync ──┬── read, or the chat is muted ─> removed
 *                              ├── missing in several syncs ───> removed
 *                              └── otherwise ──────────────────> stays until the chat is opened
 *
 * A message that couldn't be fetched arrives later, over the relay or with another sync. It then
 * notifies the user, unless the ledger says that its push has done so. So if a push has shown
 * nothing, the ledger must not name its message before that is fetched.
 */
export async function handlePushMessage(
  data: PushData,
  ports: PushReceivePorts,
): Promise<PushReceiveResult> {
  const envelope = parsePushEnvelope(data);
  if (!envelope) return skip('下发体解析失败');
  const { ref, kind, acct } = envelope;
  const mark = receiptTrace('push', {
    ref: receiptRef(ref),
    foreground: ports.isForeground(),
    kind,
  });
  pushLog('receive', 'info', '收到推送', { ctx: { kind, ref: ref.slice(0, 12) } });

  const target = matchAccountOrSole(acct, ports.listDids(), ports.activeDid());
  if (!target) {
    if (isCallKind(kind)) ports.onUnroutableCall(envelope);
    return skip(`推送不属于本机任何已登录账户（acct=${acct.slice(0, 8) || '(空)'}…）`);
  }
  if (isCallKind(kind)) {
    await ports.onCall(envelope, target).catch(logFailure('[push] 来电处理失败:'));
    return done('call');
  }
  const stance = pushDeliveryStance(await ports.accountFacts(), target);
  mark('account_ready', { stance });
  if (!mayPresentPush(stance)) return skip(`消息推送不归当前身份（${stance}）`);
  if (ports.isForeground()) {
    const merged = await syncQuietly(envelope, target, ports);
    // The user sees the message in the app, so a repeated push must not notify of it.
    if (isFetched(merged)) await ports.ledger.recordNotified(ref);
    return done('foreground');
  }
  // A push can come late or twice, when the user has already read its message in the app.
  if ((await ports.isRead(envelope)) || !(await ports.isKindWanted(envelope, target))) {
    console.log('[push] message read, or notifications of its kind are off: only fetching');
    await syncQuietly(envelope, target, ports);
    return done('muted');
  }
  return notify(envelope, target, ports);
}

async function notify(
  envelope: PushEnvelope,
  target: Did,
  ports: PushReceivePorts,
): Promise<PushReceiveResult> {
  const { ref, sender, ts } = envelope;
  const { presenter, ledger } = ports;
  const person = sender && (await ports.localPerson(target, sender.did).catch(() => null));
  const label = notificationLabel(
    { kind: 'msg', displayName: pushTitleName(sender, person) },
    await ports.previewLevel(target),
  );
  // Saves which conversation the push is about, if this device knows it already. Opening the
  // conversation then removes the notification even if the system ends the app before the messages
  // are fetched.
  const knownSession = await ports.sessionOf(envelope).catch(() => null);
  if (!(await ledger.recordNotified(ref, { sessionId: knownSession, at: ts || undefined }))) {
    return skip(`msg_ref 已处理过，跳过（ref=${ref.slice(0, 12)}…）`);
  }
  await presenter.present(ref, label).catch(logFailure('[push] 弹出通知失败:'));

  let found = await look(envelope, target, ports);
  for (const pauseMs of LOOK_AGAIN_MS) {
    if (found.message !== 'missing') break;
    await pause(pauseMs);
    found = await look(envelope, target, ports);
  }
  const { message, session } = found;
  if (message !== 'wanted') {
    console.log(`[push] notification removed, its message is ${message}`);
    await ledger.withdraw(ref);
    return done('muted');
  }
  // The conversation is added to the notification's record, so that opening the conversation
  // removes the notification.
  if (session) {
    await ledger.attachSession(ref, session).catch(logFailure('[push] 回填会话失败:'));
  }
  return done('presented');
}

/**
 * Fetches the announced message, and tells whether its notification is still wanted. It is, too, if
 * the message couldn't be fetched.
 */
async function look(
  envelope: PushEnvelope,
  target: Did,
  ports: PushReceivePorts,
): Promise<{ message: 'wanted' | 'missing' | 'read' | 'muted'; session: string | null }> {
  const merged = await syncQuietly(envelope, target, ports);
  const session = await ports.sessionOf(envelope).catch(() => null);
  if (session && ports.isMuted(session)) return { message: 'muted', session };
  if (!isFetched(merged) || (session && ports.isUnread(envelope, session))) {
    return { message: 'wanted', session };
  }
  return { message: (await ports.isRead(envelope)) ? 'read' : 'missing', session };
}

/**
 * Fetches the announced messages. Returns null after a failure, because they then arrive with a
 * later sync.
 */
async function syncQuietly(
  envelope: PushEnvelope,
  target: Did,
  ports: PushReceivePorts,
): Promise<number | null> {
  const mark = receiptTrace('push_sync', { ref: receiptRef(envelope.ref) });
  const late = () => new Error(`${SYNC_LIMIT_MS}ms 内未完成`);
  try {
    const merged = await limitTime(ports.syncForPush(envelope, target), SYNC_LIMIT_MS, late);
    mark('done', { merged, skipped: merged < 0 });
    return merged;
  } catch (error) {
    mark('failed', receiptFailure(error));
    logFailure('[push] 离线同步失败:')(error);
    return null;
  }
}

const isFetched = (merged: number | null): boolean => merged !== null && merged >= 0;

const done = (reason: string): PushReceiveResult => ({ handled: true, reason });

function skip(reason: string): PushReceiveResult {
  console.log(`[push] ${reason}`);
  return { handled: false, reason };
}
