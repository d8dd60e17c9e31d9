import { setAudioModeAsync } from 'expo-audio';

let isCalling = false;

/** A call arranges the sound by itself. Whoever changed it meanwhile would silence its microphone. */
export function leaveSoundToCall(calling: boolean): void {
  isCalling = calling;
}

/** An iPhone has its microphone, and with it other outputs, only for who records. */
export async function arrangeSound(use: 'recording' | 'listening'): Promise<void> {
  if (isCalling) return;
  await setAudioModeAsync({ playsInSilentMode: true, allowsRecording: use === 'recording' });
}
