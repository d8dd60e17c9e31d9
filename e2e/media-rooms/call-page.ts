/** Runs in the browser. Lets tests use the app's own code for the media of calls. */

import * as LiveKit from 'livekit-client';
import { watchRemoteVideoRecovery } from '@/components/call/video/video-recovery';
import { canonicalDid } from '@/lib/did';
import type { SfuTrack } from '@/platform/calls/sfu-media';
import { deviceDoor } from '@/services/call-media/device-door';
import { liveKitClient } from '@/services/call-media/media-client';
import { createMediaCrypto, meetingIdBytes } from '@/services/call-media/media-crypto';

declare global {
  var call: typeof page;
}

interface Joining {
  url: string;
  ticket: string;
  /** This page's name in the ticket. */
  identity: string;
  meetingId: string;
  people: string[];
  secret?: number[];
}

const page = {
  client: liveKitClient,

  /**
   * Enters the room of a call. `secret` gives this page the keys to the media, and it then neither
   * sends nor plays sound before `talk`.
   */
  async join({ url, ticket, identity, meetingId, people, secret }: Joining) {
    const keyProvider = await liveKitClient.prepare(identity);
    if (secret) {
      liveKitClient.gateCallAudio(meetingId);
      const mms = Uint8Array.from(secret);
      await createMediaCrypto().rekey(
        keyProvider,
        mms,
        meetingIdBytes(meetingId),
        people.map(canonicalDid),
        0,
      );
    }
    liveKitClient.raw?.on('trackSubscribed', (track) => {
      received.add(track.mediaStreamTrack);
      if (track.kind === 'video') show(track);
    });
    await liveKitClient.connect(url, ticket, meetingId);
  },

  /**
   * Does what the app does when a call is answered. Resolves when this page sends sound and plays
   * the peer's.
   */
  async talk(meetingId: string, peer: string) {
    await page.start(meetingId);
    await liveKitClient.waitForCallAudio(
      meetingId,
      canonicalDid(peer),
      new AbortController().signal,
    );
    await page.open(meetingId);
  },

  /** As `talk`, but speaks without waiting for a peer. */
  async speak(meetingId: string) {
    await page.start(meetingId);
    await page.open(meetingId);
  },

  async start(meetingId: string) {
    deviceDoor.userJoins(meetingId, 'video');
    await liveKitClient.prepareCallAudio(meetingId, new AbortController().signal);
  },

  async open(meetingId: string) {
    liveKitClient.openCallAudio(meetingId);
    await liveKitClient.publishLocal('video', 'front');
  },

  /** Turns the camera on or off as soon as the room publishes it again after a lost connection. */
  turnCameraOnReturn(meetingId: string, isOn: boolean) {
    const turn = () => {
      liveKitClient.raw?.off('localTrackUnpublished', turn);
      if (isOn) deviceDoor.userTurnsOn(meetingId, 'video');
      void (isOn ? liveKitClient.publishLocal('video') : liveKitClient.unpublishLocal('video'));
    };
    liveKitClient.raw?.on('localTrackUnpublished', turn);
  },

  /** For each microphone and camera that a person sends, whether it is on. */
  devicesOf(peer: string) {
    const tracks = [
      ...(liveKitClient.raw?.remoteParticipants.get(peer)?.trackPublications.values() ?? []),
    ];
    const ofKind = (kind: string) =>
      tracks.filter((track) => track.kind === kind).map(({ isMuted }) => !isMuted);
    return { audio: ofKind('audio'), video: ofKind('video') };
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
      const stop = watchRemoteVideoRecovery(canonicalDid(peer), () => {
        stop();
        resolve();
      });
    }),

  /**
   * Does what the app would do if it took a server's word that the user has answered, or may speak
   * again. Resolves to the errors.
   */
  async obeyServer(meetingId: string) {
    const { signal } = new AbortController();
    const steps = [
      liveKitClient.prepareCallAudio(meetingId, signal),
      liveKitClient.publishLocal('audio'),
      liveKitClient.publishLocal('video'),
    ];
    const ends = await Promise.allSettled(steps);
    return ends.map((end) => ('reason' in end ? String(end.reason.code) : 'done'));
  },

  /** Which of this page's devices record at the moment. A muted microphone runs, but is silent. */
  records: () =>
    [...devices].flatMap(({ kind, readyState, enabled }) =>
      readyState === 'live' && enabled ? kind : [],
    ),

  /** Whether anything that was ever received could be played now. */
  plays: () => [...received].some(({ readyState, enabled }) => readyState === 'live' && enabled),

  /** Enters a room as the owner of its server can: without any key, and without encryption. */
  async tap({ url, ticket }: Pick<Joining, 'url' | 'ticket'>) {
    plain = new LiveKit.Room();
    plain.on('trackSubscribed', show);
    await plain.connect(url, ticket);
  },
  speakPlainly: (isOn: boolean) => plain.localParticipant.setMicrophoneEnabled(isOn),
  filmPlainly: () => plain.localParticipant.setCameraEnabled(true),
  /** What `tap` has received so far: pictures that could be decoded, loudness, and packets. */
  async tapped() {
    const sum = { pictures: 0, sound: 0, packets: 0 };
    for (const { trackPublications } of plain.remoteParticipants.values()) {
      for (const { track } of trackPublications.values()) {
        for (const entry of (await track?.getRTCStatsReport())?.values() ?? []) {
          if (entry.type !== 'inbound-rtp') continue;
          sum.pictures += entry.framesDecoded ?? 0;
          sum.sound += entry.totalAudioEnergy ?? 0;
          sum.packets += entry.packetsReceived;
        }
      }
    }
    return sum;
  },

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

let plain: LiveKit.Room;
const shown = new Set<LiveKit.Track>();
const received = new Set<MediaStreamTrack>();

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
