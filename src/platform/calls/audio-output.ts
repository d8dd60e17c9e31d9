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
 * Sets what the speaker button shows when a call has begun with the loudspeaker. If headphones are
 * connected, the sound goes there, and the button shows the loudspeaker as off.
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
