import {
  type AudioMode,
  type AudioPlayer,
  setAudioModeAsync,
  setIsAudioActiveAsync,
} from 'expo-audio';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';

/** So long after a video begins or stops, an iPhone has arranged its sound. */
const VIDEO_SETTLED_MS = 300;

/** Long enough for whatever is heard next. */
const SILENCE_MS = 2000;

/** Arranges the sound anew for the call that runs. */
let reclaim: (() => Promise<void>) | null = null;

/** A call arranges the sound by itself. Whoever changed it meanwhile would silence its microphone. */
export function leaveSoundToCall(call: typeof reclaim): void {
  reclaim = call;
  // The room that closes may have kept the session.
  if (!call) letMusicGoOn();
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
  if (use === 'recorded') letMusicGoOn();
  return setSoundMode({
    ...{ playsInSilentMode: true, allowsRecording: isRecording },
    // By itself an iPhone plays other apps' music along, and records it.
    ...(Platform.OS === 'ios' && use !== 'recorded' && { interruptionMode: 'doNotMix' }),
  });
}

/** What plays just now, and each video that is open. */
const heard = new Set<object>();
let silence: ReturnType<typeof setTimeout> | undefined;

/** On an iPhone other apps' music waits until the app gives up the sound. */
function letMusicGoOn(): void {
  if (Platform.OS !== 'ios') return;
  clearTimeout(silence);
  silence = setTimeout(() => {
    if (reclaim || isRecording || heard.size > 0) return;
    setIsAudioActiveAsync(false).catch(logFailure('[audio] 交还音频失败:'));
  }, SILENCE_MS);
}

/** Gives the function that closes it. A voice note that ends below it would else silence it. */
export function openVideo(): () => void {
  const video = {};
  heard.add(video);
  returnSoundToCall();
  return () => {
    heard.delete(video);
    letMusicGoOn();
  };
}

export function startPlayer(player: AudioPlayer): void {
  heard.add(player);
  player.play();
}

/** For what was listened to. After a ring the music waits, as it would go on into the call. */
export function pausePlayer(player: AudioPlayer): void {
  if (heard.delete(player)) letMusicGoOn();
  player.pause();
}

/**
 * `remove` alone leaves it playing until memory is tidied up, and only a pause lets other apps' music
 * go on.
 */
export function endPlayer(player: AudioPlayer): void {
  heard.delete(player);
  player.pause();
  player.remove();
  player.release();
}
