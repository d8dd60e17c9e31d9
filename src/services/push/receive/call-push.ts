import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import type { Did } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { NamedPerson } from '@/lib/person-name';
import { callEventIngress } from '@/services/call/signals/call-event-ingress';
import { callRefLink, linkCallRef, sameCallRef } from '@/services/call/signals/call-ref-links';
import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { hasArrived, RINGING_WAIT_MS } from '@/services/call/signals/pushed-invites';
import type { PushPresenter } from '@/services/push/notify/create-presenter';
import type { PreviewLevel } from '@/services/push/notify-rules';
import { notificationLabel } from '@/services/push/push-labels';
import type { MessageRef } from '@/services/wire/message-ref';
import { boostPeerDb } from '@/state/db/db-boost';
import { isCallExpired, type PushEnvelope } from './push-envelope';
import { pushTitleName } from './push-title-name';

/** A pull that hangs must not let the phone ring for nobody. */
const SYNC_LIMIT_MS = 20_000;

export interface CallPushPorts {
  /** Server time. */
  now(): number;
  previewLevel(did: Did): Promise<PreviewLevel>;
  localPerson(owner: Did, person: Did): Promise<NamedPerson | null>;
  presenter: Pick<PushPresenter, 'presentCall' | 'dismiss'>;
  /** While it runs, the system leaves the process alone. */
  startForeground(): Promise<unknown>;
  stopForeground(): Promise<unknown>;
  ringIncoming(ref: MessageRef): Promise<unknown>;
  stopRinging(): Promise<unknown>;
  /** Brings in the call's invite. The payload may be empty. */
  syncCall(ref: MessageRef, payload: string): Promise<unknown>;
  isCallActive(): boolean;
  /** Gives the meeting of the call that rings, or null when none does in time. */
  waitForRinging(waitMs: number, ref: MessageRef): Promise<string | null>;
}

export interface CallPushResult {
  ok: boolean;
  /** "already-active": there is another call. "unreachable": its invite didn't come. */
  reason: 'expired' | 'already-active' | 'ringing' | 'unreachable';
}

/**
 * A call's push comes before its invite. Until that is here, the phone already rings:
 *
 *     over ────────────────────────────────────────────────────> expired
 *     too old ──> its invite is fetched ──┬── it rings anyway ─> ringing
 *                                         └────────────────────> expired
 *     it rings already: the relay was quicker ─────────────────> ringing
 *     another call is there ──> its invite is fetched ─────────> already-active
 *     banner, ring ──> invite is fetched ──┬── the call rings ─> ringing: the call store goes on
 *                                          └── nothing comes ──> unreachable: all is taken back
 *
 * Who has already said no on the banner neither sees nor hears it again.
 */
export async function handleCallPush(
  envelope: PushEnvelope,
  target: Did,
  ports: CallPushPorts,
): Promise<CallPushResult> {
  const { ref, sender } = envelope;
  const { presenter, now } = ports;
  const media = envelope.kind === 'call_video' ? 'video' : 'audio';
  const ctx = { ref: callTag(ref) };
  const isOver = () => callEventIngress.hasTerminated(callRefLink(ref) ?? '');
  const isRejected = () =>
    incomingCallHints.peekMatchingAction(ref, sameCallRef)?.kind === 'reject';

  if (sender) boostPeerDb(sender.did);
  if (isOver()) return retire(ref, ports);
  pushLog('call', 'info', 'push in', { ctx: { ...ctx, media } });
  const ringsWithin = (waitMs: number) => ports.waitForRinging(waitMs, ref).catch(() => null);
  const fetchInvite = () => ports.syncCall(ref, envelope.callPayload);
  if (ports.isCallActive()) {
    if (await ringsWithin(0)) return { ok: true, reason: 'ringing' };
    const late = () => new Error('超时');
    await limitTime(fetchInvite(), SYNC_LIMIT_MS, late).catch(
      logFailure('[push/voip] busy invitation sync failed:'),
    );
    return { ok: true, reason: 'already-active' };
  }
  if (isCallExpired(envelope, now())) {
    // A process that has just begun doesn't know how far the phone's clock is off. Once the invite is
    // here, that is known, and a call that isn't over rings by itself.
    const isFetched = fetchInvite().catch(logFailure('[push/voip] 同步失败:'));
    await Promise.race([isFetched, ringsWithin(SYNC_LIMIT_MS)]);
    if (await ringsWithin(RINGING_WAIT_MS)) return { ok: true, reason: 'ringing' };
    console.log('[push/voip] 来电已过期，不弹横幅');
    pushLog('call', 'warn', 'push expired', { ctx });
    return { ok: false, reason: 'expired' };
  }

  // At once, or an invite that comes meanwhile would be shown a second time.
  incomingCallHints.markPresented(ref);
  noteWindow('open');
  await ports
    .startForeground()
    .catch(logFailure('[push/voip] 起前台服务失败，进程可能被系统回收:'));
  const preview = await ports.previewLevel(target).catch(() => 'sender' as const);
  const person = sender && (await ports.localPerson(target, sender.did).catch(() => null));
  if (isOver()) return retire(ref, ports);
  if (!isRejected()) {
    const displayName = pushTitleName(sender, person);
    const label = notificationLabel({ kind: 'call', media, displayName }, preview);
    await presenter.presentCall(ref, label).catch(logFailure('[push/voip] 弹来电横幅失败:'));
  }
  if (isOver()) return retire(ref, ports);
  if (!isRejected()) await ports.ringIncoming(ref).catch(logFailure('[push/voip] 起铃失败:'));

  const startedAt = now();
  pushLog('call', 'info', 'push sync start', { ctx });
  const isFetched = fetchInvite().then(
    () => pushLog('call', 'info', 'push sync done', { ctx: { ...ctx, ms: now() - startedAt } }),
    (error) => {
      logFailure('[push/voip] 同步失败:')(error);
      const err = messageOf(error).slice(0, 160);
      pushLog('call', 'warn', 'push sync failed', { ctx: { ...ctx, err } });
    },
  );
  // The invite comes first of all that is fetched, and the caller may give up long before the rest.
  await Promise.race([isFetched, ringsWithin(SYNC_LIMIT_MS)]);
  const meetingId = await ringsWithin(RINGING_WAIT_MS);
  const outcome = { ctx: { ...ctx, mid: callTag(meetingId), ms: now() - startedAt } };
  if (meetingId) {
    pushLog('call', 'info', 'push ringing', outcome);
    linkCallRef(ref, meetingId);
    noteWindow('closed');
    console.log(`[push/voip] 来电就绪 meetingId=${meetingId.slice(0, 8)}…`);
    return { ok: true, reason: 'ringing' };
  }
  pushLog('call', 'warn', 'push unreachable', outcome);
  console.warn('[push/voip] 未能取得来电邀请（网络不通或消息未到），撤回横幅');
  await takeBack(ref, ports);
  noteWindow('closed');
  return { ok: false, reason: 'unreachable' };
}

/** With the time of the first banner that this process has shown. */
function noteWindow(state: 'open' | 'closed'): void {
  const seenAt = `${incomingCallHints.firstPresentedAt()}`;
  pushLog('voip', 'warn', `call push window ${state}`, { ctx: { seenAt } });
}

async function retire(ref: MessageRef, ports: CallPushPorts): Promise<CallPushResult> {
  await takeBack(ref, ports);
  return { ok: false, reason: 'expired' };
}

/** Another call may need the ring and the service meanwhile. */
async function takeBack(
  ref: MessageRef,
  { presenter, isCallActive, stopRinging, stopForeground }: CallPushPorts,
): Promise<void> {
  incomingCallHints.withdraw(ref);
  await presenter.dismiss(ref).catch(logFailure('[push/voip] terminal dismiss failed:'));
  if (isCallActive()) return;
  await stopRinging().catch(logFailure('[push/voip] terminal ring cleanup failed:'));
  if (isCallActive()) return;
  await stopForeground().catch(logFailure('[push/voip] terminal service cleanup failed:'));
}

/** Under which name the banner of a call was shown, if there was a push for it. */
export const pushBannerRefFor = (meetingId: string): MessageRef | null =>
  incomingCallHints.presentedRefs().find((ref) => sameCallRef(ref, meetingId)) ?? null;

/** Gives whether there was one. That of a call whose invite is still on its way stays. */
export async function dismissIncomingCallBanner(
  { presenter }: Pick<CallPushPorts, 'presenter'>,
  meetingId: string,
): Promise<boolean> {
  const ref = pushBannerRefFor(meetingId);
  if (!ref || !hasArrived(ref)) return false;
  await presenter.dismiss(ref).catch(() => {});
  return true;
}

/** Clears away what pushes have shown of calls that are over: all but those with these keys. */
export async function settleEndedCallPushes(
  {
    presenter,
    stopRinging,
    stopForeground,
  }: Pick<CallPushPorts, 'presenter' | 'stopRinging' | 'stopForeground'>,
  keysInUse: readonly string[],
): Promise<boolean> {
  const isInUse = (ref: MessageRef) =>
    keysInUse.some((key) => sameCallRef(key, ref) || sameCallRef(key, callRefLink(ref) ?? ''));
  const ended = incomingCallHints.presentedRefs().filter((ref) => hasArrived(ref) && !isInUse(ref));
  if (ended.length === 0) return false;
  for (const ref of ended) {
    incomingCallHints.withdraw(ref);
    await presenter.dismiss(ref).catch(() => {});
  }
  await stopRinging().catch(() => {});
  await stopForeground().catch(() => {});
  return true;
}
