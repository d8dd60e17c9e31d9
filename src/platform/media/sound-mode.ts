import { type AudioMode, type AudioPlayer, setAudioModeAsync } from 'expo-audio';
import { logFailure } from '@/lib/errors';

/** So long after a video begins or stops, an iPhone has arranged its sound. */
const VIDEO_SETTLED_MS = 300;

/** Arranges the sound anew for the call that runs. */
let reclaim: (() => Promise<void>) | null = null;

/** A call arranges the sound by itself. Whoever changed it meanwhile would silence its microphone. */
export function leaveSoundToCall(call: typeof reclaim): void {
  reclaim = call;
}

export async function setSoundMode(mode: Partial<AudioMode>): Promise<void> {
  if (!reclaim) await setAudioModeAsync(mode);
}

/** Videos ask nobody, and take the microphone from a call. */
export function returnSoundToCall(): void {
  if (!reclaim) return;
  const text = '[call] 视频占用后恢复通话音频失败:';
  setTimeout(() => void reclaim?.().catch(logFailure(text)), VIDEO_SETTLED_MS);
}

let isRecording = false;

/** An iPhone ends a recording when somebody arranges the sound for anything else. */
export const isMicrophoneTaken = (): boolean => isRecording;

/** An iPhone has its microphone, and with it other outputs, only for who records. */
export function arrangeSound(use: 'recording' | 'recorded' | 'listening'): Promise<void> {
  isRecording = use === 'recording' || (use === 'listening' && isRecording);
  return setSoundMode({ playsInSilentMode: true, allowsRecording: isRecording });
}

/**
 * `remove` alone leaves it playing until memory is tidied up, and only a pause lets other apps' music
 * go on.
 */
export function endPlayer(player: AudioPlayer): void {
  player.pause();
  player.remove();
  player.release();
}
