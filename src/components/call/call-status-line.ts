import type { CallOutcome } from '@/services/call/device-store/call-store-types';
import type { CallState } from '@/services/call/manager/call-manager-types';
import { CallText, callOutcomeText } from '@/services/call/view/call-texts';

interface Shown {
  call: Pick<CallState, 'phase' | 'accepting' | 'peerSlow' | 'mediaType'>;
  outcome: Pick<CallOutcome, 'result' | 'connectionFailed' | 'deactivated'> | null;
  /** Whether the screen shows the button for answering. */
  isChoice: boolean;
}

/**
 * The state of a call as a Chinese text. Undefined while the call is connected, as its duration is
 * shown then.
 */
export function callStatusLine({ call, outcome, isChoice }: Shown): string | undefined {
  if (outcome?.connectionFailed) return CallText.connectionFailed;
  if (outcome?.deactivated) return CallText.deactivated;
  if (outcome) return callOutcomeText(outcome.result);
  if (isChoice) return call.mediaType === 'video' ? CallText.incomingVideo : CallText.incomingVoice;
  if (call.phase === 'calling') return CallText.outgoing;
  const isAnswered = call.phase === 'connecting' || call.accepting !== undefined;
  if (!isAnswered) return undefined;
  return call.peerSlow ? CallText.peerWeak : CallText.connecting;
}
