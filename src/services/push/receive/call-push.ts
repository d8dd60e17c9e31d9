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

/**
 * The time limit for fetching the invite, so that the phone doesn't ring for ever if the network
 * hangs.
 */
const SYNC_LIMIT_MS = 20_000;

export interface CallPushPorts {
  /** The device's time, corrected by the servers' clocks. */
  now(): number;
  previewLevel(did: Did): Promise<PreviewLevel>;
  localPerson(owner: Did, person: Did): Promise<NamedPerson | null>;
  presenter: Pick<PushPresenter, 'presentCall' | 'dismiss'>;
  /** Starts a foreground service, which keeps the system from ending the app. */
  startForeground(): Promise<unknown>;
  stopForeground(): Promise<unknown>;
  ringIncoming(ref: MessageRef): Promise<unknown>;
  stopRinging(): Promise<unknown>;
  /** Gets the call's invite from the push's `payload`, or from the store. */
  syncCall(ref: MessageRef, payload: string): Promise<unknown>;
  isCallActive(): boolean;
  /** Returns the id of the ringing call's meeting, or null if none rings in time. */
  waitForRinging(waitMs: number, ref: MessageRef): Promise<string | null>;
}

export interface CallPushResult {
  ok: boolean;
  /**
   * What came of the call's push. "already-active": there is another call, or the user has already
   * answered this one. "unreachable": the call's invite didn't arrive, or the call has ended in the
   * meantime.
   */
  reason: 'expired' | 'already-active' | 'ringing' | 'unreachable';
}

/**
 * Handles the push of a call. It usually arrives before the call's invite, and the phone rings at
 * once:
 *
 *     the call has ended ──────────────────────────────────────> expired
 *     it rings already: the relay was faster ──────────────────> ringing
 *     there is another call ──> invite is fetched ─────────────> already-active
 *     push seems old ──> invite is fetched ──┬── call rings ───> ringing
 *                                            └─────────────────> expired
 *     banner and ring ──> invite is fetched ──┬── call rings ──> ringing: the call store continues
 *                                             └── otherwise ───> unreachable: banner and ring end
 *
 * A push can seem old because the phone's clock is wrong. The app learns the right time when it
 * fetches the invite.
 *
 * If the user has already declined on the banner, it isn't shown again and doesn't ring.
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
    // The call may only seem to have expired, because right after the start the app doesn't know
    // yet whether the phone's clock is wrong. It knows once the invite was fetched. If the call
    // hasn't ended, it then rings by itself.
    const isFetched = fetchInvite().catch(logFailure('[push/voip] 同步失败:'));
    await Promise.race([isFetched, ringsWithin(SYNC_LIMIT_MS)]);
    if (await ringsWithin(RINGING_WAIT_MS)) return { ok: true, reason: 'ringing' };
    console.log('[push/voip] 来电已过期，不弹横幅');
    pushLog('call', 'warn', 'push expired', { ctx });
    return { ok: false, reason: 'expired' };
  }

  // Must be called before the next `await`. Otherwise this call's invite could arrive first, and
  // the app would show the call twice.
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
    const said = { media, callerDid: sender?.did, groupName: sender?.groupName } as const;
    await presenter.presentCall(ref, label, said).catch(logFailure('[push/voip] 弹来电横幅失败:'));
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
  // The call rings as soon as its invite has arrived, but `isFetched` may still wait for other
  // messages from the store.
  await Promise.race([isFetched, ringsWithin(SYNC_LIMIT_MS)]);
  const meetingId = await ringsWithin(RINGING_WAIT_MS);
  const outcome = { ctx: { ...ctx, mid: callTag(meetingId), ms: now() - startedAt } };
  if (meetingId) {
    pushLog('call', 'info', 'push ringing', outcome);
    // If the push names nobody, another call may be ringing.
    if (sender) linkCallRef(ref, meetingId);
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

/**
 * Logs that the handling of a call push begins or ends. Also logs when the first call push since
 * the app's start was handled, which helps to tell whether a call has started the app.
 */
function noteWindow(state: 'open' | 'closed'): void {
  const seenAt = `${incomingCallHints.firstPresentedAt()}`;
  pushLog('voip', 'warn', `call push window ${state}`, { ctx: { seenAt } });
}

async function retire(ref: MessageRef, ports: CallPushPorts): Promise<CallPushResult> {
  await takeBack(ref, ports);
  return { ok: false, reason: 'expired' };
}

/**
 * Removes a call's notification. Also stops the ringtone and the foreground service, unless another
 * call needs them by now.
 */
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

/**
 * The id for this call's notification if a push has announced the call, even if none was shown.
 * Otherwise null.
 */
export const pushBannerRefFor = (meetingId: string): MessageRef | null =>
  incomingCallHints.presentedRefs().find((ref) => sameCallRef(ref, meetingId)) ?? null;

/**
 * Removes the call's notification if a push has announced the call and its invite has arrived.
 * Returns whether that is so.
 */
export async function dismissIncomingCallBanner(
  { presenter }: Pick<CallPushPorts, 'presenter'>,
  meetingId: string,
): Promise<boolean> {
  const ref = pushBannerRefFor(meetingId);
  if (!ref || !hasArrived(ref)) return false;
  await presenter.dismiss(ref).catch(() => {});
  return true;
}

/**
 * Removes the notifications of calls whose invite has arrived, except those in `keysInUse`, and
 * stops the ringtone and the foreground service. Returns false if there were none.
 */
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
