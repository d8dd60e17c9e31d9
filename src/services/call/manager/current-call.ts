import { callTag, pushLog } from '@/diagnostics/push-diag-log';
import { logFailure } from '@/lib/errors';
import { createListeners } from '@/lib/listeners';
import { NOBODY } from '@/lib/received-values';
import type { StallMonitor } from '@/services/call/stall-monitor';
import type { CallPhase, CallState } from './call-manager-types';

export const noCall = (): CallState => ({
  phase: 'idle',
  meetingId: '',
  peerDid: NOBODY,
  mediaType: 'audio',
  isCaller: false,
  startedAt: 0,
  generation: 0,
  mmsRecipients: new Set(),
  participants: [],
});

export type CurrentCall = ReturnType<typeof createCurrentCall>;

/** Holds the state of this device's one 1:1 call, and tells listeners about changes. */
export function createCurrentCall({ stallMonitor }: { stallMonitor: StallMonitor }) {
  let state = noCall();
  const listeners = createListeners<[state: CallState]>('[call] 状态订阅者抛错:');

  function set({ accepting, peerSlow, ...rest }: CallState): void {
    const before = state;
    const { phase } = rest;
    state = {
      ...rest,
      ...(accepting && (phase === 'ringing' || phase === 'connecting') && { accepting }),
      ...(peerSlow && phase === 'connecting' && { peerSlow }),
    };
    if (phase !== before.phase) notePhase(before, state);
    listeners.tell(state);
  }

  function notePhase(before: CallState, { phase, ...after }: CallState): void {
    try {
      if (before.phase === 'idle') {
        stallMonitor.start(() => ({ meetingId: state.meetingId, phase: state.phase }));
      }
      if (phase === 'idle') stallMonitor.stop();
    } catch (error) {
      logFailure('[call] stall monitor failed:')(error);
    }
    // The idle state has no call data, so the log line describes the call that has just ended.
    const { isCaller, mediaType, meetingId } = phase === 'idle' ? before : { ...before, ...after };
    const err = after.lastError?.slice(0, 160);
    const about = `${isCaller ? '主叫' : '被叫'} ${mediaType} meeting=${meetingId.slice(0, 8)}…`;
    console.log(`[call] ${before.phase} → ${phase} (${about}${err ? ` err=${err}` : ''})`);
    const ctx = { from: before.phase, to: phase, caller: isCaller, mid: callTag(meetingId) };
    pushLog('call', 'info', 'phase', { ctx: { ...ctx, ...(err && { err }) } });
  }

  const isCurrent = (meetingId: string): boolean =>
    state.phase !== 'idle' && state.meetingId === meetingId;

  return {
    get: (): CallState => state,
    /** Replaces the whole state. Use `patch` to change single fields. */
    set,
    patch: (change: Partial<CallState>): void => set({ ...state, ...change }),
    onChange: listeners.add,

    isCurrent,
    isIn: (meetingId: string, ...phases: CallPhase[]): boolean =>
      isCurrent(meetingId) && phases.includes(state.phase),
    /**
     * Whether this is the current call. False once the user has ended it, or the app couldn't place
     * it.
     */
    isWanted: (meetingId: string): boolean => isCurrent(meetingId) && !state.localHangup,
  };
}
