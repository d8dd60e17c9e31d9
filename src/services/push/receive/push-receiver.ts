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

/** A pull that hangs must not keep the process that the push has woken. */
const SYNC_LIMIT_MS = 25_000;

export interface PushReceivePorts {
  /** Everybody who is signed in on this phone. */
  listDids(): readonly Did[];
  activeDid(): Did | null;
  /** As they are stored: a process that was just woken knows nobody yet. */
  accountFacts(): Promise<AccountFacts>;
  isForeground(): boolean;
  previewLevel(did: Did): Promise<PreviewLevel>;
  /** Fetches what the push announces. Gives how many messages came, or -1 if nobody counted them. */
  syncForPush(envelope: PushEnvelope, did: Did): Promise<number>;
  /** The conversation of the message. Null while nothing is known of its sender. */
  sessionOf(envelope: PushEnvelope): Promise<string | null>;
  /** Whether the message, or else anything in its conversation, still has to be read. */
  isUnread(envelope: PushEnvelope, sessionId: string): boolean;
  localPerson(owner: Did, person: Did): Promise<NamedPerson | null>;
  /** "defer": whether it may be shown depends on the conversation. */
  preSessionGate(did: Did): Promise<'present' | 'defer' | 'suppress'>;
  /** Whether the user wants to hear nothing of the conversation. */
  isMuted(did: Did, sessionId: string): Promise<boolean>;
  onCall(envelope: PushEnvelope, did: Did): Promise<void>;
  /** The call is for nobody here. */
  onUnroutableCall(envelope: PushEnvelope): void;
  presenter: Pick<PushPresenter, 'present' | 'dismiss'>;
  /** Knows what was notified before, on whatever road it came. */
  ledger: Pick<typeof notifLedger, 'recordNotified' | 'attachSession'>;
}

export interface PushReceiveResult {
  handled: boolean;
  reason: string;
}

/**
 * Takes in what the phone's push service delivers:
 *
 *     damaged, for nobody here ────────────────────────────────> dropped
 *     a call ──────────────────────────────────────────────────> onCall
 *     for another identity, notified before ───────────────────> dropped
 *     in front, notifications off ─────────> sync
 *     else ── shown at once ──> sync ──┬── nothing is unread ──> withdrawn
 *        └── shown after it ──> sync ──┼── the chat is muted ──> withdrawn
 *                                      └── otherwise ──────────> goes when the chat is opened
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
  if (!(await ports.ledger.recordNotified(ref))) {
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
  // Opening the conversation then takes the notification away.
  await ledger.attachSession(ref, session).catch(logFailure('[push] 回填会话失败:'));
  if (await ports.isMuted(target, session).catch(() => false)) {
    console.warn('[push] 该会话已静音但仍收到推送（服务端未挡），撤回通知');
    await withdraw('[push] 撤回通知失败:');
    return done('muted');
  }
  if (gate === 'defer') await present('[push] 补弹通知失败:');
  return done('presented');
}

/** Null when it failed. The message then comes with a later one. */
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
