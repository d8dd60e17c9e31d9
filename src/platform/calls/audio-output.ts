import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import type { SfuAudioSession } from './sfu-media.types';

export type AudioOutput = 'speaker' | 'earpiece';

/**
 * The output that was last chosen, by the app or the user. The phone doesn't report which output
 * really plays.
 */
const chosen = createSnapshot<AudioOutput | 'unknown'>('unknown');

export const chosenAudioOutput = chosen.get;
export const watchAudioOutput = chosen.subscribe;

export async function applyAudioOutput(
  session: SfuAudioSession,
  output: AudioOutput,
  byUser?: boolean,
): Promise<void> {
  await session.selectOutput(output, byUser);
  chosen.set(output);
}

/**
 * Sets what the speaker button shows when a meeting has begun with the loudspeaker. It shows "off"
 * if headphones are connected, because they play instead. iPhones don't report headphones, so there
 * it shows "on".
 */
export async function noteUsualOutput(session: SfuAudioSession): Promise<void> {
  const hasHeadset = await session.hasHeadset().catch(logFailure('[livekit] 查找耳机失败:'));
  chosen.set(hasHeadset ? 'earpiece' : 'speaker');
}

/** Switches the output of a meeting. Does nothing if `isActive` says that the meeting has ended. */
export async function requestConferenceAudioOutput(
  session: SfuAudioSession,
  speakerOn: boolean,
  isActive: () => boolean,
): Promise<void> {
  if (isActive()) await applyAudioOutput(session, speakerOn ? 'speaker' : 'earpiece');
}
