import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import type { SfuRoom, SfuTransport } from '@/platform/calls/sfu-media';
import { createTransportDiagnostics, summarizeSelectedTransport } from './transport-diagnostics';

const PATH = [
  { type: 'candidate-pair', id: 'old', state: 'succeeded' },
  {
    type: 'candidate-pair',
    id: 'new',
    localCandidateId: 'l',
    remoteCandidateId: 'r',
    currentRoundTripTime: 0.0123,
  },
  {
    type: 'local-candidate',
    id: 'l',
    candidateType: 'prflx',
    protocol: 'udp',
    address: '10.0.0.1',
  },
  { type: 'remote-candidate', id: 'r', candidateType: 'unexpected' },
];
const reportOf = (entries: object[]) =>
  new Map(entries.map((entry, index) => [`${index}`, { ...entry }]));

test('the chosen path is summed up without its addresses', () => {
  const named = [...PATH, { type: 'transport', selectedCandidatePairId: 'new' }];
  expect(summarizeSelectedTransport(reportOf(named))).toEqual({
    selected: true,
    localType: 'prflx',
    remoteType: 'unknown',
    protocol: 'udp',
    relayProtocol: 'unknown',
    rttMs: 12,
  });
  const marked = {
    type: 'candidate-pair',
    selected: true,
    state: 'succeeded',
    currentRoundTripTime: -1,
  };
  expect(summarizeSelectedTransport(reportOf([marked]))).not.toHaveProperty('rttMs');
  expect(summarizeSelectedTransport(reportOf(PATH))).toEqual({ selected: false });
});

test('a connect leaves its states, its phases and its path in the log', async () => {
  vi.useFakeTimers();
  let now = 100;
  const pushLog = vi.fn();
  const connection = Object.assign(new EventTarget(), { connectionState: 'new' });
  const publisher = {
    states: () => ({ connection: connection.connectionState, ice: 'new', signaling: 'stable' }),
    peerConnection: connection as unknown as RTCPeerConnection,
    getStats: async () =>
      reportOf([...PATH, { type: 'transport', selectedCandidatePairId: 'new' }]),
  } as unknown as SfuTransport;
  const observe = createTransportDiagnostics({
    pushLog,
    nowMonotonic: () => now,
    transports: {
      sfuTransports: () => ({ publisher, subscriber: null }),
      onSfuTransports: () => () => {},
    },
  });
  const become = (state: string) => {
    now += 10;
    connection.connectionState = state;
    connection.dispatchEvent(new Event('connectionstatechange'));
  };

  const finish = observe(new EventEmitter() as unknown as SfuRoom, 'call');
  vi.advanceTimersByTime(400);
  for (const state of ['connected', 'disconnected', 'connected']) become(state);
  vi.advanceTimersByTime(200);
  finish('done');
  vi.useRealTimers();
  await vi.waitFor(() => expect(pushLog).toHaveBeenCalledTimes(6));
  expect(pushLog.mock.calls.map(([, , , { ctx }]) => ctx)).toMatchObject([
    { stage: 'livekit_transport_state', publisherConnection: 'new' },
    { stage: 'livekit_transport_state', publisherConnection: 'connected' },
    { stage: 'livekit_connect_finished', outcome: 'done', sinceConnectMs: 30 },
    { stage: 'livekit_selected_path', direction: 'subscriber', available: false },
    { stage: 'livekit_selected_path', direction: 'publisher', localType: 'prflx' },
    { stage: 'livekit_connect_phases', pcConnectedMs: 10, rttMs: 12 },
  ]);
});
