import { t } from '@/i18n/i18n';
import { hasCode, logFailure } from '@/lib/errors';
import type { DeviceControllerPorts } from '@/services/call/device-controller';
import type { CallMediaPort, KeyProviderHandler } from '@/services/call/manager/call-manager-types';
import { callForeground } from '@/services/call/ringing/call-foreground';
import { NO_MICROPHONE } from '@/services/call-media/audio/call-audio-gate';
import {
  CALLEE_MIC_WARMUP,
  CALLEE_STANDBY,
  CALLER_MIC_BEFORE_ANSWER,
} from '@/services/call-media/call-audio-phases';
import * as permissions from '@/services/call-media/call-permissions';
import { measureCallStep } from '@/services/call-media/call-step-timing';
import { liveKitClient as media } from '@/services/call-media/media-client';
import type { OneToOneMeetings } from '@/services/meeting/one-to-one-meetings';
import { callNetworkPrewarmer } from '@/services/sfu/network-prewarm';
import * as sfu from '@/services/sfu/sfu-connection';

type Meetings = Pick<OneToOneMeetings, 'connect' | 'standby' | 'close'>;
/** Shows the user a short notice. The text is Chinese and is translated when it is shown. */
type Notify = (text: string) => void;

/** Connects the call manager with the meeting and the media client. */
export function createCallMediaPort(meetings: Meetings, notify: Notify): CallMediaPort {
  /**
   * Silences both sides as soon as the room exists, so that neither person hears the other before
   * the call is answered.
   */
  const quietly =
    (meetingId: string, giveKeys: KeyProviderHandler): KeyProviderHandler =>
    async (keyProvider, ownIdentity) => {
      media.gateCallAudio(meetingId);
      await giveKeys(keyProvider, ownIdentity);
    };

  return {
    locate(meetingId) {
      // Starts loading the code for sound and video now, because before the first call this takes
      // longer than any other step.
      media.load().catch(logFailure('[call] media packages not loaded yet:'));
      return sfu.locateSfu({ meetingId });
    },
    prewarm: (wsUrl, meetingId) => callNetworkPrewarmer.warm(wsUrl, meetingId),

    ...(CALLEE_STANDBY && {
      standby: ({ meetingId, onKeyProvider }) =>
        meetings.standby(meetingId, quietly(meetingId, onKeyProvider)),
    }),
    ...(CALLEE_STANDBY &&
      CALLEE_MIC_WARMUP && { warmAudio: (meetingId) => media.warmCallAudio(meetingId) }),

    onParticipantIdentities: (listener) =>
      media.onParticipantChange((participants) => {
        // Participants are also reported after a failed attempt to enter the room. This device is
        // then missing from the list, or its `identity`, which is its name in the room, is empty.
        const isInRoom = participants.some(({ isLocal, identity }) => isLocal && identity);
        const others = participants.filter(({ isLocal }) => !isLocal);
        if (isInRoom) listener(others.map(({ identity }) => identity));
      }),

    async connect({ meetingId, signal, onKeyProvider }) {
      const micGranted = await permissions.micPermissionGranted();
      checkWanted(signal);
      const title = t('语音通话中');
      await callForeground.begin({ title, text: '', withCamera: false, micGranted });
      checkWanted(signal);
      const leave = () => {
        meetings.close(meetingId).catch(logFailure('[call] canceled preparation cleanup failed'));
      };
      signal.addEventListener('abort', leave);
      try {
        await meetings.connect(meetingId, quietly(meetingId, onKeyProvider));
      } finally {
        signal.removeEventListener('abort', leave);
      }
    },

    disconnect: () => sfu.disconnectFromSfu().finally(() => callForeground.end()),

    audioAfterAnswer: !CALLER_MIC_BEFORE_ANSWER,

    async prepareAudio(meetingId, signal) {
      if (!(await unlessAborted(permissions.ensureMicrophone(), signal))) return;
      const prepare = () => unlessAborted(media.prepareCallAudio(meetingId, signal), signal);
      await measureCallStep(meetingId, 'muted_audio_publish', prepare).catch((error) => {
        if (hasCode(error, NO_MICROPHONE)) notify('没有可用的麦克风');
        throw error;
      });
    },

    waitForAudio: media.waitForCallAudio,
    openAudio: media.openCallAudio,
    silenceAudio: media.silenceCallAudio,
  };
}

/** The functions that switch microphone, camera and loudspeaker during a call. */
export function createDeviceDeps(notify: Notify): DeviceControllerPorts {
  const step = <T>(name: string, run: () => Promise<T>): Promise<T> =>
    measureCallStep(sfu.getConnSnapshot().meetingId ?? '', name, run);

  return {
    media: {
      setMicrophoneEnabled: (on) =>
        on ? media.publishLocal('audio') : media.unpublishLocal('audio'),
      setCameraEnabled: (on, facing) =>
        on
          ? step('camera_publish', () => media.publishLocal('video', facing))
          : step('camera_stop', () => media.unpublishLocal('video')),
      switchCamera: media.switchCamera,
      setSpeakerphone: (on, byUser) =>
        step(on ? 'route_speaker' : 'route_earpiece', () => media.setSpeakerphone(on, byUser)),
      hasHeadset: media.hasHeadset,
      getStats: media.getStats,
    },
    permissions: {
      ensureMicrophone: () => step('microphone_permission', permissions.ensureMicrophone),
      ensureCamera: () => step('camera_permission', permissions.ensureCamera),
    },
    notify,
  };
}

function checkWanted(signal: AbortSignal): void {
  if (signal.aborted) throw new Error('call preparation canceled');
}

/** Waits for `work`, such as a permission dialog or a slow server, but only until the call ends. */
function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(new Error('call preparation canceled'));
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}
