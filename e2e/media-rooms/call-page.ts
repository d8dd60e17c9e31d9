/** Runs in the browser. Lets tests use the app's own code for the media of calls. */

import type * as LiveKit from 'livekit-client';
import { watchRemoteVideoRecovery } from '@/components/call/video/video-recovery';
import type { SfuTrack } from '@/platform/calls/sfu-media';
import { liveKitClient } from '@/services/call-media/media-client';
import { createMediaCrypto, meetingIdBytes } from '@/services/call-media/media-crypto';

declare global {
  var call: typeof page;
}

const page = {
  client: liveKitClient,

  /**
   * Enters the room of a call. `secret` gives this page the keys to the media, and it then neither
   * sends nor plays sound before `talk`.
   */
  async join(url: string, ticket: string, meetingId: string, dids: string[], secret?: number[]) {
    const keyProvider = await liveKitClient.prepare();
    if (secret) {
      liveKitClient.gateCallAudio(meetingId);
      const mms = Uint8Array.from(secret);
      await createMediaCrypto().rekey(keyProvider, mms, meetingIdBytes(meetingId), dids, 0);
    }
    liveKitClient.raw?.on('trackSubscribed', (track) => track.kind === 'video' && show(track));
    await liveKitClient.connect(url, ticket, meetingId);
  },

  /**
   * Does what the app does when a call is answered. Resolves when this page sends sound and plays
   * the peer's.
   */
  async talk(meetingId: string, peer: string) {
    const { signal } = new AbortController();
    await liveKitClient.prepareCallAudio(meetingId, signal);
    await liveKitClient.publishLocal('video', 'front');
    await liveKitClient.waitForCallAudio(meetingId, peer, signal);
    liveKitClient.openCallAudio(meetingId);
  },

  /** Takes the received videos off the page, so that the media server stops sending them. */
  hidePictures() {
    for (const track of shown) track.detach();
  },

  /**
   * Asks the media server for the peer's video again after `hidePictures`. Resolves when its
   * pictures arrive.
   */
  recover: (peer: string) =>
    new Promise<void>((resolve) => {
      const stop = watchRemoteVideoRecovery(peer, () => {
        stop();
        resolve();
      });
    }),

  devicesOn: () => [...devices].filter(({ readyState }) => readyState === 'live').length,

  async received(peer: string) {
    const person = liveKitClient.raw?.remoteParticipants.get(peer);
    const read = async (source: string) => {
      const report = await person?.getTrackPublication(source)?.track?.getRTCStatsReport();
      return [...(report?.values() ?? [])].find(({ type }) => type === 'inbound-rtp');
    };
    const [video, audio] = [await read('camera'), await read('microphone')];
    return {
      pictures: Number(video?.framesDecoded ?? 0),
      sound: Number(audio?.totalAudioEnergy ?? 0),
      packets: Number(video?.packetsReceived ?? 0) + Number(audio?.packetsReceived ?? 0),
    };
  },
};

const shown = new Set<LiveKit.Track>();

/** Shows the video, because the server only sends videos that are visible. */
function show(received: SfuTrack): void {
  const track = received as SfuTrack & LiveKit.Track;
  shown.add(track);
  const video = track.attach();
  video.style.cssText = 'position: fixed; top: 0; width: 320px; height: 180px';
  document.body.append(video);
}

/** All microphones and cameras that were ever turned on, to check that none of them stays on. */
const devices = new Set<MediaStreamTrack>();
const { mediaDevices } = navigator;
const getUserMedia = mediaDevices.getUserMedia.bind(mediaDevices);
mediaDevices.getUserMedia = async (wanted) => {
  const stream = await getUserMedia(wanted);
  for (const track of stream.getTracks()) devices.add(track);
  return stream;
};
globalThis.call = page;
