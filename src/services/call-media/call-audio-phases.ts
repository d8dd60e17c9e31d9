/** These settings say when the microphone and the audio session of a 1:1 call start. */

/** The caller publishes the muted microphone before the call is answered. */
export const CALLER_MIC_BEFORE_ANSWER: boolean = true;
/** The callee joins the room while the call is still ringing. */
export const CALLEE_STANDBY: boolean = true;
/** The callee's microphone starts at the answer, before the room lets it publish. */
export const CALLEE_MIC_WARMUP: boolean = true;

/**
 * Not implemented yet. Would wait until the system's call screen lets the app use the phone's
 * audio, and return a text for the log.
 */
export const awaitSystemAudio:
  | ((meetingId: string, signal: AbortSignal, limitMs: number) => Promise<string>)
  | undefined = undefined;

/** Not used yet. Could tell whether the others' sound has to wait for the system's call screen. */
export const holdsRemoteAudioForSystem: ((meetingId: string) => boolean) | undefined = undefined;
