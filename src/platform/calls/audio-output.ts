import { createSnapshot } from '@/lib/snapshot';
import type { SfuAudioSession } from './sfu-media.types';

export type AudioOutput = 'speaker' | 'earpiece';

/** What was last chosen here: nothing tells the app which output really plays. */
const chosen = createSnapshot<AudioOutput | 'unknown'>('unknown');

export const chosenAudioOutput = chosen.get;
export const watchAudioOutput = chosen.subscribe;

export async function applyAudioOutput(
  session: SfuAudioSession,
  output: AudioOutput,
): Promise<void> {
  await session.selectOutput(output);
  chosen.set(output);
}

/** Does nothing once the meeting no longer wants it. */
export async function requestConferenceAudioOutput(
  session: SfuAudioSession,
  speakerOn: boolean,
  isActive: () => boolean,
): Promise<void> {
  if (isActive()) await applyAudioOutput(session, speakerOn ? 'speaker' : 'earpiece');
}
