import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import type { CallPhase } from '@/services/call/manager/call-manager-types';
import { noCall } from '@/services/call/manager/current-call';
import type { ConnectionQualityEvent } from '@/services/call-media/media-events';
import { type CallNetworkHealth, HEALTHY_CALL } from '@/services/call-media/network-health';
import { Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import { startCallHealthFeed } from './call-health-feed';

const PEER = canonicalDid('2'.repeat(32));
const SELF = canonicalDid('1'.repeat(32));

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function setUp() {
  const told: { health?: CallNetworkHealth; isReconnecting?: boolean } = {};
  const call = { phase: 'connected' as CallPhase, meetingId: 'now', peerDid: PEER };
  const peer = { did: PEER, deviceId: new Uint8Array() };
  const member = { device: peer, publishAllowed: true, connected: true };
  const own = { ...member, device: { ...peer, did: SELF }, isCutOff: false };
  const conn = { state: 'connected' as const, attempt: 1, timings: {} };
  const reports: string[] = [];
  const known: ConnectionQualityEvent[] = [];
  let hear = (_event: ConnectionQualityEvent) => {};
  const stop = startCallHealthFeed({
    host: {
      getState: () => ({ ...noCall(), ...call }),
      noteNetworkHealth: (health) => Object.assign(told, { health }),
      noteReconnecting: (isReconnecting) => Object.assign(told, { isReconnecting }),
      noteOwnQuality: (quality) => reports.push(quality),
    },
    meetings: {
      subscribe: () => () => {},
      snapshot: () => ({ ...Snapshot.fromPartial({}), mediaMembers: [own, member] }),
    },
    media: {
      onConnectionQuality(listener) {
        hear = listener;
        return () => {};
      },
      connectionQualitySnapshot: () => known,
      isCutOff: () => own.isCutOff,
    },
    sfu: { getConnSnapshot: () => conn, subscribeConn: () => () => {} },
  });
  return {
    ...{ told, reports, call, member, own, conn, stop },
    hear(quality: string, event: Partial<ConnectionQualityEvent> = {}): void {
      const news = { meetingId: 'now', did: PEER, isLocal: false, quality, ...event };
      known.push(news);
      hear(news);
    },
  };
}

test('what is heard of the peer counts for this call only', () => {
  const { told, hear } = setUp();
  hear('lost', { meetingId: 'before' });
  expect(told.health).toBeUndefined();
  hear('lost');
  expect(told.health).toEqual({ selfWeak: false, peerWeak: true, peerLost: true });
});

test('a peer whom the meeting misses is lost, and a new call begins healthy', () => {
  const { told, call, member } = setUp();
  member.connected = false;
  vi.advanceTimersByTime(2000);
  expect(told.health).toMatchObject({ peerLost: true });

  member.connected = true;
  call.phase = 'calling';
  vi.advanceTimersByTime(2000);
  expect(told.health).toEqual(HEALTHY_CALL);
});

test('when the room has lost both, this device connects anew, whatever the peer has', () => {
  const { told, member, own, hear } = setUp();
  hear('good', { did: SELF, isLocal: true });
  member.connected = false;
  vi.advanceTimersByTime(2000);
  expect(told).toMatchObject({ isReconnecting: false, health: { peerLost: true } });
  own.connected = false;
  vi.advanceTimersByTime(2000);
  expect(told).toMatchObject({ isReconnecting: true });
  member.connected = own.connected = true;
  vi.advanceTimersByTime(2000);
  expect(told).toMatchObject({ isReconnecting: false });
});

test('a weak network is told again for as long as it lasts, as the camera then goes off', () => {
  const { reports, call, hear } = setUp();
  hear('poor', { isLocal: true });
  vi.advanceTimersByTime(2000);
  expect(reports).toEqual([]);
  vi.advanceTimersByTime(8000);
  expect(reports).toEqual(['poor', 'poor']);

  call.phase = 'ending';
  vi.advanceTimersByTime(5000);
  expect(reports.at(-1)).toBe('unknown');
});

test('without an own link the call is coming back', () => {
  const { told, own, hear, stop } = setUp();
  // This device no longer receives sound and video, but the server still lists it as connected.
  own.isCutOff = true;
  vi.advanceTimersByTime(2000);
  expect(told.isReconnecting).toBe(true);
  own.isCutOff = false;
  hear('lost', { isLocal: true });
  expect(told).toMatchObject({ isReconnecting: true, health: { selfWeak: true } });
  hear('good', { isLocal: true });
  expect(told.isReconnecting).toBe(false);

  stop();
  expect(told.health).toEqual(HEALTHY_CALL);
  expect(vi.getTimerCount()).toBe(0);
});
