import { serverTimeNow } from '@/core/server-clock';
import { messageOf } from '@/lib/errors';
import { type SfuRoom, type SfuTrack, Track } from '@/platform/calls/sfu-media';
import { logCallStage } from '@/services/call-media/call-step-timing';
import { isLive, type MediaState } from '@/services/call-media/media-state';

/** When to measure how much sound flows, in milliseconds after both sides can hear each other. */
export const AUDIO_PROBE_AT_MS = [500, 1500, 3000, 6000] as const;

/** Records in the call diagnostics how much sound flows in the first seconds of a call. */
export function createAudioProbes(state: MediaState) {
  const timers = new Set<ReturnType<typeof setTimeout>>();

  function clear(): void {
    for (const timer of timers) clearTimeout(timer);
    timers.clear();
  }

  async function sample(room: SfuRoom, meetingId: string, sinceOpenMs: number): Promise<void> {
    const microphone = microphoneOf(room)?.track;
    const fields: Record<string, unknown> = {
      sinceOpenMs,
      localEnabled: microphone?.mediaStreamTrack.enabled ?? 'none',
    };
    try {
      Object.assign(fields, await readSent(microphone));
      Object.assign(fields, await readReceived(remoteAudioTracks(room)));
    } catch (error) {
      fields.error = messageOf(error).slice(0, 120);
    }
    logCallStage(meetingId, 'audio_probe', fields);
  }

  return {
    clear,

    start(room: SfuRoom, meetingId: string): void {
      clear();
      const openedAt = serverTimeNow();
      for (const delay of AUDIO_PROBE_AT_MS) {
        const timer = setTimeout(() => {
          timers.delete(timer);
          if (isLive(state, room)) void sample(room, meetingId, serverTimeNow() - openedAt);
        }, delay);
        timers.add(timer);
      }
    },
  };
}

export type AudioProbes = ReturnType<typeof createAudioProbes>;

export const microphoneOf = (room: SfuRoom) =>
  room.localParticipant.getTrackPublication(Track.Source.Microphone);

export const remoteAudioTracks = (room: SfuRoom): SfuTrack[] =>
  [...room.remoteParticipants.values()]
    .flatMap(({ trackPublications }) => [...trackPublications.values()])
    .flatMap(({ track }) => (track?.kind === Track.Kind.Audio ? [track] : []));

async function readSent(microphone: SfuTrack | undefined) {
  const sent = await readStats(microphone, 'outbound-rtp');
  return sent && { txBytes: count(sent.bytesSent), txPackets: count(sent.packetsSent) };
}

async function readReceived(tracks: SfuTrack[]) {
  const sums = { rxBytes: 0, rxPackets: 0, rxConcealed: 0, rxEnergy: 0 };
  for (const track of tracks) {
    const received = await readStats(track, 'inbound-rtp');
    sums.rxBytes += count(received?.bytesReceived);
    sums.rxPackets += count(received?.packetsReceived);
    sums.rxConcealed += count(received?.concealedSamples);
    sums.rxEnergy += count(received?.totalAudioEnergy);
  }
  return { remoteTracks: tracks.length, ...sums, rxEnergy: Number(sums.rxEnergy.toFixed(6)) };
}

async function readStats(
  track: SfuTrack | undefined,
  type: string,
): Promise<Record<string, unknown> | undefined> {
  const report = await track?.getRTCStatsReport();
  return [...(report?.values() ?? [])].find((entry) => entry.type === type);
}

const count = (value: unknown): number => (typeof value === 'number' ? value : 0);
