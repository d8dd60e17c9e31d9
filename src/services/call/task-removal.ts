import { logFailure } from '@/lib/errors';
import type { conferenceActions } from '@/services/conference/conference-actions';
import { type ConferenceState, conferenceState } from '@/services/conference/conference-store';
import * as callStore from './device-store/call-store';
import type { CallState } from './manager/call-manager-types';

interface TaskRemovalPorts {
  calls: Pick<typeof callStore, 'callActions' | 'currentCallState'>;
  conferenceState(): Pick<ConferenceState, 'meetingId' | 'seededFromInvite'>;
  loadMeetings(): Promise<Pick<typeof conferenceActions, 'leave'>>;
}

/** What happens to the call when the user swipes the app away. */
export function taskRemovalAction({
  phase,
  meetingId,
}: Pick<CallState, 'phase' | 'meetingId'>): 'none' | 'reject' | 'hangup' {
  if (!meetingId || phase === 'idle' || phase === 'ended') return 'none';
  return phase === 'ringing' ? 'reject' : 'hangup';
}

/**
 * Ends calls and meetings when the user swipes the app away, because without a screen they couldn't
 * hang up. Errors are only logged.
 */
export function createTaskRemoval({ calls, conferenceState, loadMeetings }: TaskRemovalPorts) {
  async function end(): Promise<void> {
    const call = calls.currentCallState();
    const action = taskRemovalAction(call);
    if (action !== 'none') {
      const text = action === 'reject' ? '拒接' : '挂断';
      console.log(`[call.store] app 被划出最近任务,${text}(phase=${call.phase})`);
      return calls.callActions[action](call.meetingId);
    }
    const { meetingId, seededFromInvite } = conferenceState();
    // A meeting that only rings isn't left, so the user's other devices can still answer it.
    if (meetingId && !seededFromInvite) await (await loadMeetings()).leave('app-task-removed');
  }

  return (): Promise<void> => end().catch(logFailure('[call.store] task removal failed:'));
}

export const endCallsWithApp = createTaskRemoval({
  calls: callStore,
  conferenceState,
  loadMeetings: async () =>
    (await import('@/services/conference/conference-actions')).conferenceActions,
});
