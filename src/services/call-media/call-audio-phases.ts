/** When the microphone and the audio session of a 1:1 call come up. */

/** The caller publishes its muted microphone before anybody answers. */
export const CALLER_MIC_BEFORE_ANSWER: boolean = true;
/** The callee joins the room while it still rings. */
export const CALLEE_STANDBY: boolean = true;
/** The callee's microphone starts at the answer, before the room lets it publish. */
export const CALLEE_MIC_WARMUP: boolean = true;

/** For a platform whose own call audio has to be ready first. Gives a word for the log. */
export const awaitSystemAudio:
  | ((meetingId: string, signal: AbortSignal, limitMs: number) => Promise<string>)
  | undefined = undefined;

/** For a platform on which others may be heard only after that. */
export const holdsRemoteAudioForSystem: ((meetingId: string) => boolean) | undefined = undefined;
