/** The phone's own call screen, where there is one. */
export interface CallKitAudioGate {
  /** Resolves once it holds the outgoing call. Before, the phone would cut off any sound. */
  outgoingReady(meetingId: string): Promise<unknown>;
}

let gate: CallKitAudioGate | null = null;

export function bindCallKitAudioGate(next: CallKitAudioGate): void {
  gate = next;
}

export const callKitAudioGate = (): CallKitAudioGate | null => gate;
