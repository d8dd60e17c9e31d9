import { canonicalDid, type Did } from '@/lib/did';
import { HEALTHY_CALL } from '@/services/call-media/network-health';
import { INITIAL_DEVICES } from './device-controller';
import type { CallStoreView } from './device-store/call-store-state';
import type { CallState } from './manager/call-manager-types';
import { noCall } from './manager/current-call';

const ME = canonicalDid('f'.repeat(32));
const PEER = canonicalDid('0123456789abcdef'.repeat(2));
const THIRD = canonicalDid('a'.repeat(32));
const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const STARTED_AT = 1_760_000_000_000;

const participantOf = (did: Did) => ({ did, isLocal: did === ME, hasMms: true });

const callOf = (changes: Partial<CallState>, people = [ME, PEER]): Partial<CallStoreView> => ({
  call: {
    ...noCall(),
    meetingId: MEETING,
    peerDid: PEER,
    startedAt: STARTED_AT,
    mmsRecipients: new Set(people),
    participants: people.map(participantOf),
    ...changes,
  },
});

const CONNECTED = { phase: 'connected', isCaller: true, connectedAt: STARTED_AT } as const;

const endedWith = (result: 'busy' | 'missed' | 'rejected'): Partial<CallStoreView> => ({
  outcome: { result, peerDid: PEER, mediaType: 'audio' },
});

const CASES = {
  outgoing: callOf({ phase: 'calling', isCaller: true }),
  'outgoing-video': callOf({ phase: 'calling', isCaller: true, mediaType: 'video' }),
  incoming: callOf({ phase: 'ringing' }),
  'incoming-video': callOf({ phase: 'ringing', mediaType: 'video' }),
  connected: callOf(CONNECTED),
  'connected-mic-off': {
    ...callOf({ ...CONNECTED, mediaType: 'video' }),
    devices: { ...INITIAL_DEVICES, micOn: false, cameraOn: true },
  },
  'connected-video': {
    ...callOf({ ...CONNECTED, mediaType: 'video' }),
    devices: { ...INITIAL_DEVICES, micOn: true, cameraOn: true },
    isRemoteVideoOn: true,
  },
  reconnecting: { ...callOf(CONNECTED), isReconnecting: true },
  'peer-weak': {
    ...callOf(CONNECTED),
    isPeerWeak: true,
    health: { ...HEALTHY_CALL, peerWeak: true },
  },
  'peer-lost': endedWith('missed'),
  'other-device': { ...callOf({ phase: 'ringing' }), isOtherDeviceBusy: true },
  busy: endedWith('busy'),
  missed: endedWith('missed'),
  rejected: endedWith('rejected'),
  group: callOf(CONNECTED, [ME, PEER, THIRD]),
} satisfies Record<string, Partial<CallStoreView>>;

type PreviewCase = keyof typeof CASES;

export const CALL_PREVIEW_CASES = Object.keys(CASES) as PreviewCase[];

/**
 * The state of the call store in a situation that is hard to reproduce. Pass it to `showCall` to
 * see the call's screen.
 */
export const previewOf = (name: PreviewCase): Partial<CallStoreView> => ({
  call: noCall(),
  devices: { ...INITIAL_DEVICES, micOn: true },
  outcome: null,
  isReconnecting: false,
  isPeerWeak: false,
  health: HEALTHY_CALL,
  isRemoteVideoOn: false,
  isOtherDeviceBusy: false,
  ...CASES[name],
});
