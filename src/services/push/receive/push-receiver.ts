import { pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { NamedPerson } from '@/lib/person-name';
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

export interface PushReceivePorts {
  /** All identities that are signed in on this device. */
  listDids(): readonly Did[];
  activeDid(): Did | null;
  /**
   * Reads the identities from the storage, because a process that was just started has none in
   * memory.
   */
  accountFacts(): Promise<AccountFacts>;
  isForeground(): boolean;
  previewLevel(did: Did): Promise<PreviewLevel>;
  /** Fetches the announced messages. Returns their number, or -1 if it isn't known. */
  syncForPush(envelope: PushEnvelope, did: Did): Promise<number>;
  /** The conversation of the message. Null if this device can't tell which one it is. */
  sessionOf(envelope: PushEnvelope): Promise<string | null>;
  /**
   * Whether the message is unread. If it isn't in memory, whether its conversation has unread
   * messages.
   */
  isUnread(envelope: PushEnvelope, sessionId: string): boolean;
  localPerson(owner: Did, person: Did): Promise<NamedPerson | null>;
  /**
   * Whether to notify the user of a message. "defer": that depends on the conversation, which isn't
   * known yet.
   */
  preSessionGate(did: Did): Promise<'present' | 'defer' | 'suppress'>;
  isMuted(did: Did, sessionId: string): Promise<boolean>;
  onCall(envelope: PushEnvelope, did: Did): Promise<void>;
  /** Called if a call is for an identity that isn't on this device. */
  onUnroutableCall(envelope: PushEnvelope): void;
  presenter: Pick<PushPresenter, 'present' | 'dismiss'>;
  /** Knows which messages have already been notified, by push or over the relay. */
  ledger: Pick<typeof notifLedger, 'recordNotified' | 'attachSession'>;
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
 *     not for the active identity, or notified before ─────────> dropped
 *     app in foreground, or notifications off ──> sync
 *     else ── shown at once ──> sync ──┬── nothing is unread ──> removed
 *        └── shown after sync ─> sync ─┼── the chat is muted ──> removed
 *                                      └── otherwise ──────────> stays until the chat is opened
 *
 * The notification is only shown after the sync if the user wants them for direct messages but not
 * for groups, or the reverse, because the sync tells which kind the message is.
 */
export async function handlePushMessage(
  data: PushData,
  ports: PushReceivePorts,
): Promise<PushReceiveResult> {
  const envelope = parsePushEnvelope(data);
  if (!envelope) return skip('下发体解析失败');
  const { ref, kind, acct, ts } = envelope;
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
  // Saves which conversation the push is about, if this device knows it already. Opening the
  // conversation then removes the notification even if the system ends the app before the messages
  // are fetched.
  const sessionId = await ports.sessionOf(envelope).catch(() => null);
  if (!(await ports.ledger.recordNotified(ref, { sessionId, at: ts || undefined }))) {
    return skip(`msg_ref 已处理过，跳过（ref=${ref.slice(0, 12)}…）`);
  }
  return notify(envelope, target, ports);
}

async function notify(
  envelope: PushEnvelope,
  target: Did,
  ports: PushReceivePorts,
): Promise<PushReceiveResult> {
  const { ref, sender } = envelope;
  const { presenter, ledger } = ports;
  if (ports.isForeground()) {
    await syncQuietly(envelope, target, ports);
    return done('foreground');
  }
  const gate = await ports.preSessionGate(target).catch(() => 'present' as const);
  if (gate === 'suppress') {
    console.log('[push] 该分类通知已关 —— 不弹,仅同步消息');
    await syncQuietly(envelope, target, ports);
    return done('muted');
  }
  const person = sender && (await ports.localPerson(target, sender.did).catch(() => null));
  const label = notificationLabel(
    { kind: 'msg', displayName: pushTitleName(sender, person) },
    await ports.previewLevel(target),
  );
  const present = (failure: string) => presenter.present(ref, label).catch(logFailure(failure));
  const withdraw = (failure: string) => presenter.dismiss(ref).catch(logFailure(failure));
  if (gate === 'present') await present('[push] 弹出通知失败:');

  const merged = await syncQuietly(envelope, target, ports);
  const session = await ports.sessionOf(envelope).catch(() => null);
  if (merged !== null && merged >= 0 && !(session && ports.isUnread(envelope, session))) {
    console.log('[push] 这条推送不对应任何未读消息，撤回刚弹的横幅');
    await withdraw('[push] 撤回空横幅失败:');
    return done('muted');
  }
  if (!session) return done('presented');
  // The conversation is added to the notification's record, so that opening the conversation
  // removes the notification.
  await ledger.attachSession(ref, session).catch(logFailure('[push] 回填会话失败:'));
  if (await ports.isMuted(target, session).catch(() => false)) {
    console.warn('[push] 该会话已静音但仍收到推送（服务端未挡），撤回通知');
    await withdraw('[push] 撤回通知失败:');
    return done('muted');
  }
  if (gate === 'defer') await present('[push] 补弹通知失败:');
  return done('presented');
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

const done = (reason: string): PushReceiveResult => ({ handled: true, reason });

function skip(reason: string): PushReceiveResult {
  console.log(`[push] ${reason}`);
  return { handled: false, reason };
}
