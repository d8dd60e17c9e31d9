import {
  type AudioMode,
  type AudioPlayer,
  setAudioModeAsync,
  setIsAudioActiveAsync,
} from 'expo-audio';
import { Platform } from 'react-native';
import { logFailure } from '@/lib/errors';

/** How long an iPhone takes to adjust its sound after a video starts or stops playing. */
const VIDEO_SETTLED_MS = 300;

/**
 * How long the app must be silent before other apps' music may continue. Without this delay, the
 * music would play briefly between two of the app's sounds.
 */
const SILENCE_MS = 2000;

/**
 * Restores the current call's sound settings after a video has changed them. `null` if there is no
 * call.
 */
let reclaim: (() => Promise<void>) | null = null;

/**
 * Lets only the call change the sound mode from now on, because any other change would silence its
 * microphone. `null` ends this.
 */
export function leaveSoundToCall(call: typeof reclaim): void {
  reclaim = call;
  // `letMusicGoOn` does nothing during a call, so it has to run again when the call is over.
  if (!call) letMusicGoOn();
}

export async function setSoundMode(mode: Partial<AudioMode>): Promise<void> {
  if (!reclaim) await setAudioModeAsync(mode);
}

/**
 * Gives a call its sound mode back. Videos change the mode by themselves, which silences the call's
 * microphone.
 */
export function returnSoundToCall(): void {
  if (!reclaim) return;
  const text = '[call] 视频占用后恢复通话音频失败:';
  setTimeout(() => void reclaim?.().catch(logFailure(text)), VIDEO_SETTLED_MS);
}

let isRecording = false;

/** Whether a recording is running. On an iPhone, the sound mode for ringtones would end it. */
export const isMicrophoneTaken = (): boolean => isRecording;

/**
 * Prepares the phone's sound. Call this before and after recording, and before playing. An iPhone
 * can use the microphone only in the mode for recording, and other apps' music stays paused until
 * that mode ends.
 */
export function arrangeSound(use: 'recording' | 'recorded' | 'listening'): Promise<void> {
  isRecording = use === 'recording' || (use === 'listening' && isRecording);
  if (use === 'recorded') letMusicGoOn();
  return setSoundMode({
    ...{ playsInSilentMode: true, allowsRecording: isRecording },
    // Pauses other apps' music on an iPhone while the user records or listens to something.
    // "recorded" means that the recording has ended.
    ...(Platform.OS === 'ios' && use !== 'recorded' && { interruptionMode: 'doNotMix' }),
  });
}

/**
 * All players that are playing now, and each open video. While there is one, other apps' music
 * stays paused.
 */
const heard = new Set<object>();
let silence: ReturnType<typeof setTimeout> | undefined;

/**
 * Lets other apps' music continue. An iPhone keeps it paused until this app ends its audio session.
 */
function letMusicGoOn(): void {
  if (Platform.OS !== 'ios') return;
  clearTimeout(silence);
  silence = setTimeout(() => {
    if (reclaim || isRecording || heard.size > 0) return;
    setIsAudioActiveAsync(false).catch(logFailure('[audio] 交还音频失败:'));
  }, SILENCE_MS);
}

/**
 * Keeps the sound active while a video is open. Otherwise a voice note that ends would silence the
 * video. Returns the function to call when the video closes.
 */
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

/**
 * Pauses a voice note and lets other apps' music continue. Not for ringtones, because the music
 * would then play during the call.
 */
export function pausePlayer(player: AudioPlayer): void {
  if (heard.delete(player)) letMusicGoOn();
  player.pause();
}

/**
 * Stops the player for good. `remove` alone would let the sound go on until its memory is freed,
 * and without `pause` Android would keep other apps' music paused.
 */
export function endPlayer(player: AudioPlayer): void {
  heard.delete(player);
  player.pause();
  player.remove();
  player.release();
}
