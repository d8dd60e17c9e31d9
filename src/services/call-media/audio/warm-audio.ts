import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import type { SfuLocalTrack, SfuRoom } from '@/platform/calls/sfu-media';
import { logCallStage } from '@/services/call-media/call-step-timing';
import type { DeviceDoor } from '@/services/call-media/device-door';
import { isLive, type MediaState } from '@/services/call-media/media-state';

interface WarmAudioPorts {
  state: MediaState;
  door: Pick<DeviceDoor, 'openMicrophone'>;
}

type MaybeTrack = Promise<SfuLocalTrack | undefined>;

/**
 * Starts the microphone as soon as the user has answered a call. That takes a while, in which the
 * call connects. It stays disabled until the user may be heard.
 */
export function createWarmAudio({ state, door }: WarmAudioPorts) {
  let warm: { room: SfuRoom; track: MaybeTrack } | null = null;

  function take(room: SfuRoom): MaybeTrack | undefined {
    if (warm?.room !== room) return undefined;
    const { track } = warm;
    warm = null;
    return track;
  }

  return {
    start(room: SfuRoom, meetingId: string): void {
      if (warm?.room === room || state.silenced.has(room)) return;
      const startedAt = serverTimeNow();
      // The microphone is published or stopped by the caller of `take`. It is stopped here only if
      // the call ended while the microphone was starting.
      const track = door.openMicrophone(meetingId).then((created) => {
        if (!isLive(state, room)) {
          created.stop();
          return undefined;
        }
        logCallStage(meetingId, 'mic_warm', { ms: serverTimeNow() - startedAt });
        return created;
      }, logFailure('[livekit] mic warm-up failed (publish creates the track itself):'));
      warm = { room, track };
    },

    /** Hands over the started microphone. The caller has to publish or stop it. */
    take,

    drop(room: SfuRoom): void {
      void take(room)?.then((track) => track?.stop());
    },
  };
}

export type WarmAudio = ReturnType<typeof createWarmAudio>;
