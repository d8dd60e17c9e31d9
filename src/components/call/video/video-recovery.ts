import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { type SfuTrack, Track } from '@/platform/calls/sfu-media';
import { requestPicture } from '@/platform/calls/unseen-picture';
import { type LiveKitClient, liveKitClient } from '@/services/call-media/media-client';
import { participantsOfDid } from '@/services/call-media/participant-identity';

const POLL_INTERVAL_MS = 250;

interface VideoRecoveryPorts {
  client: Pick<LiveKitClient, 'raw'>;
  requestPicture: typeof requestPicture;
}

/**
 * After an interruption, a video shows its last picture or a damaged one. It is worth showing again
 * only when further frames have been decoded.
 */
export function createVideoRecovery({ client, requestPicture }: VideoRecoveryPorts) {
  /**
   * Calls `onReady` whenever further frames of the person's video were decoded. Returns a function
   * that ends this.
   */
  return function watchRemoteVideoRecovery(did: Did, onReady: () => void): () => void {
    const frames = new Map<SfuTrack, number>();
    /**
     * For each video, the function that ends the request for it. Without a request, the server only
     * sends videos that are visible.
     */
    const requests = new Map<SfuTrack, () => void>();
    let isReading = false;
    let isOver = false;
    let warn = logFailure('[call-video] recovery stats unavailable');

    async function read(): Promise<void> {
      for (const track of videosOf(client.raw, did)) {
        if (isOver) return;
        if (!requests.has(track)) requests.set(track, requestPicture(track));
        const decoded = await countFrames(track);
        if (isOver || decoded === undefined) continue;
        if (decoded > (frames.get(track) ?? Number.POSITIVE_INFINITY)) onReady();
        frames.set(track, decoded);
      }
    }

    async function poll(): Promise<void> {
      if (isReading) return;
      isReading = true;
      await read().catch((error) => {
        warn(error);
        warn = () => undefined;
      });
      isReading = false;
    }

    void poll();
    const timer = setInterval(poll, POLL_INTERVAL_MS);
    return () => {
      isOver = true;
      clearInterval(timer);
      for (const end of requests.values()) end();
    };
  };
}

const videosOf = (room: LiveKitClient['raw'], did: Did): SfuTrack[] =>
  participantsOfDid(room?.remoteParticipants.values() ?? [], did)
    .flatMap(({ trackPublications }) => [...trackPublications.values()])
    .flatMap(({ kind, isMuted, isSubscribed, track }) =>
      kind === Track.Kind.Video && !isMuted && isSubscribed && track ? [track] : [],
    );

async function countFrames(track: SfuTrack): Promise<number | undefined> {
  const report = await track.getRTCStatsReport();
  const received = [...(report?.values() ?? [])].find(({ type }) => type === 'inbound-rtp');
  return typeof received?.framesDecoded === 'number' ? received.framesDecoded : undefined;
}

export const watchRemoteVideoRecovery = createVideoRecovery({
  client: liveKitClient,
  requestPicture,
});
