/**
 * Tells when an outgoing call's sound may start. Missing if the system has no call screen of its
 * own.
 */
export interface CallKitAudioGate {
  /**
   * Resolves when the system has accepted or refused the outgoing call. The system cuts off sound
   * that starts earlier.
   */
  outgoingReady(meetingId: string): Promise<unknown>;
}

let gate: CallKitAudioGate | null = null;

export function bindCallKitAudioGate(next: CallKitAudioGate): void {
  gate = next;
}

export const callKitAudioGate = (): CallKitAudioGate | null => gate;
