import type { SystemCallAction, SystemCallEntry } from '@/platform/calls/system-call-ui';
import type { Links, PresentedCall, PresentedCalls, SystemActionEffect } from './system-call-types';

interface ActionContext {
  view: PresentedCalls;
  /** The calls that the system's call screen shows. */
  snapshot: readonly SystemCallEntry[];
  links: Links;
}

interface PlanContext extends ActionContext {
  /** If true, the system's screen shows only one call, even if another one rings during it. */
  centralized: boolean;
  /** Whether the app knows that this call has ended. */
  terminated?(key: string): boolean;
  suppressed(key: string): boolean;
  /** Identifies the call that is being answered while another call is running. */
  acceptingSecond: string | null;
  /**
   * Whether the 1:1 call's microphone is on. Null unless such a call is connecting or connected.
   */
  micOn: boolean | null;
  /** The state of the microphone in the group meeting. Null if this device isn't in one. */
  conferenceMic: { on: boolean; mutedByHost: boolean } | null;
}

type Plan = SystemActionEffect[];

/** Finds the app's call for an id that the system uses. */
export function targetOf(
  id: string,
  { snapshot, links, view }: ActionContext,
): PresentedCall | undefined {
  const linked = snapshot.find(({ ref }) => ref === id)?.linked;
  return [id, linked, links(id)]
    .map((name) => view.calls.find(({ key }) => key === name))
    .find((call) => call !== undefined);
}

/**
 * Decides what the app does after the user has pressed a button on the system's call screen, or the
 * system has dropped a call.
 */
export function planAction(action: SystemCallAction, context: PlanContext): Plan {
  const { centralized, terminated, view, snapshot, links, suppressed } = context;
  const { id } = action;
  const target = targetOf(id, context);
  const isAccept = action.action === 'accept';
  const key = target?.key ?? links(id) ?? snapshot.find(({ ref }) => ref === id)?.linked ?? id;

  if (terminated?.(key) || (isAccept && (suppressed(key) || suppressed(id)))) {
    return [suppress(key, id), end(id, 'remote')];
  }
  const isSecond = target?.role === 'waiting' || (view.live && view.live !== target);
  if (centralized && isAccept && isSecond) return [suppress(key, id), end(id, 'declined')];

  switch (action.action) {
    case 'gone':
      return planGone(id, target);
    case 'accept':
      return planAccept(id, target, context);
    case 'end':
      return planEnd(action, target, context);
    case 'mute':
      return [planMute(action, target, context)];
    default:
      return [];
  }
}

function planGone(id: string, target: PresentedCall | undefined): Plan {
  const { key, kind, stage } = target ?? { key: id, stage: 'hint' };
  const over = suppress(id, key);
  if (stage === 'hint' || stage === 'ringing' || stage === 'ending') return [over];
  if (kind === '1v1') return [over, { do: 'hangup', key }];
  return [over, { do: stage === 'answering' ? 'clearInvite' : 'leave' }];
}

function planAccept(id: string, target: PresentedCall | undefined, context: PlanContext): Plan {
  if (!target || target.stage === 'hint') return [{ do: 'banner', action: 'accept', id }];
  const { key, kind, dir, stage, role } = target;
  if (kind === '1v1' && role === 'waiting') return planSecond(id, key, context);
  if (stage !== 'ringing') return [];
  if (kind === '1v1') return [{ do: 'accept', key }];
  return dir === 'in' ? [{ do: 'markAutoJoin' }] : [];
}

/**
 * Answers a second call. If this user hosts a meeting, the call is declined instead, because the
 * host can't leave the meeting for it.
 */
function planSecond(id: string, key: string, { view, suppressed }: PlanContext): Plan {
  const { live } = view;
  if (live?.kind === 'conf' && live.hosting) {
    const over = [end(id, 'declined'), suppress(key, id)];
    return [...over, { do: 'rejectSecond' }, { do: 'hostDeclineOnly' }];
  }
  return [{ do: live && !suppressed(live.key) ? 'acceptSecond' : 'deferAccept', key }];
}

function planEnd(
  { id, answered }: SystemCallAction,
  target: PresentedCall | undefined,
  { view, suppressed, acceptingSecond }: PlanContext,
): Plan {
  const over = suppress(target?.key ?? id, id);
  if (!target || target.stage === 'hint') return [over, { do: 'banner', action: 'reject', id }];
  const { key, kind, stage, role, hosting } = target;
  const isAnswering = stage === 'answering';
  if (stage === 'ending') return [over];

  if (kind === '1v1') {
    if (role === 'waiting') return [over, { do: 'rejectSecond' }];
    if (stage === 'ringing' || (isAnswering && !answered)) return [over, { do: 'reject', key }];
    // Answering a second call also ends the first one. So if this is the first one, it needs no
    // hang-up.
    return acceptingSecond && !isAnswering ? [over] : [over, { do: 'hangup', key }];
  }
  if (stage === 'ringing' || isAnswering) return [over, { do: 'clearInvite' }];
  const hostsLive = hosting && view.live?.kind === 'conf' && view.live.hosting;
  const isSecondWaiting = view.calls.some(
    (call) => call.kind === '1v1' && call.role === 'waiting' && !suppressed(call.key),
  );
  if (hostsLive && isSecondWaiting) return [];
  return acceptingSecond ? [over] : [over, { do: 'leave' }];
}

function planMute(
  { id, muted, requestId }: SystemCallAction,
  target: PresentedCall | undefined,
  { micOn, conferenceMic }: PlanContext,
): SystemActionEffect {
  const request = { ref: id, ...(requestId !== undefined && { requestId }) };
  const on = !muted;
  const isMeeting = target?.kind === 'conf';
  const current = isMeeting ? (conferenceMic?.on ?? null) : micOn;
  const isBarred = isMeeting && on && conferenceMic?.mutedByHost;
  if (!target || current === null || isBarred) return { do: 'muteResult', ok: false, ...request };
  if (current === on) return { do: 'muteResult', ok: true, ...request };
  return { do: isMeeting ? 'setConferenceMic' : 'setMic', on, ...request };
}

const suppress = (...keys: string[]): SystemActionEffect => ({
  do: 'suppress',
  keys: [...new Set(keys)],
});

const end = (ref: string, reason: 'remote' | 'declined'): SystemActionEffect => ({
  do: 'end',
  ref,
  reason,
  onlyIfRinging: false,
});
