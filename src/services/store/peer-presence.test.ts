import { beforeEach, expect, test, vi } from 'vitest';
import { type Did, didHex } from '@/lib/did';
import { CodedError } from '@/lib/errors';
import { NOBODY } from '@/lib/received-values';
import { didNamed } from '../../../test/did-named';
import { createPeerPresence, peerPresenceLabel } from './peer-presence';
import type { PresenceView } from './presence-calls';

const ONLINE: PresenceView = { coarseSeen: 'online', visible: true };
const SHOWN = { coarse: 'online', visible: true };

beforeEach(() => {
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

function setUp() {
  const ports = {
    getPresence: vi.fn(async (_did: Did) => ONLINE),
    batchGetPresence: vi.fn(
      async (_store: string, dids: readonly Did[]) =>
        new Map(dids.map((did) => [didHex(did), ONLINE])),
    ),
    resolveStoreForDid: vi.fn(async (_did: Did) => 'store'),
    serverTimeNow: Date.now,
  };
  return { ...ports, ...createPeerPresence(ports) };
}

const people = (count: number) => Array.from({ length: count }, (_, place) => didNamed(`${place}`));

test('labels', () => {
  expect(peerPresenceLabel('recent', true)).toBe('最近在线');
  expect(peerPresenceLabel('online', false)).toBe('');
});

test('many are asked for in batches, and again when that is a while ago', async () => {
  const { loadPresenceMany, batchGetPresence, presenceSnapshot, subscribeVersion } = setUp();
  const redraw = vi.fn();
  subscribeVersion(redraw);
  expect(await loadPresenceMany([...people(1200), didNamed('0'), NOBODY])).toBe(1200);
  expect(batchGetPresence.mock.calls.map(([, dids]) => dids.length)).toEqual([500, 500, 200]);
  expect(presenceSnapshot(didNamed('1199'))).toMatchObject(SHOWN);
  expect(redraw).toHaveBeenCalledOnce();

  vi.advanceTimersByTime(10_000);
  expect(await loadPresenceMany([didNamed('0')])).toBe(0);
  vi.advanceTimersByTime(20_000);
  expect(await loadPresenceMany([didNamed('0')])).toBe(1);
});

test('a store without batches is asked for one after the other, six at a time', async () => {
  const { loadPresenceMany, batchGetPresence, getPresence, presenceSnapshot } = setUp();
  batchGetPresence.mockRejectedValue(new CodedError('ERR_BATCH_PRESENCE_UNAVAILABLE'));
  let running = 0;
  let most = 0;
  getPresence.mockImplementation(async (did) => {
    running += 1;
    most = Math.max(most, running);
    await Promise.resolve();
    running -= 1;
    if (did === didNamed('3')) throw new Error('offline');
    return ONLINE;
  });
  await loadPresenceMany(people(20));
  expect(most).toBe(6);
  expect(people(20).filter((did) => !presenceSnapshot(did))).toEqual([didNamed('3')]);
});

test('somebody on the screen is asked for until they leave it', async () => {
  const { observePresence, getPresence } = setUp();
  const redraw = vi.fn();
  const stop = observePresence(didNamed('1'), redraw);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getPresence).toHaveBeenCalledTimes(3);
  expect(redraw).toHaveBeenCalledTimes(3);
  stop();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(getPresence).toHaveBeenCalledTimes(3);
});

test('somebody who can no longer be asked for stays online only for a while', async () => {
  const { observePresence, loadPresenceMany, presenceSnapshot, ...ports } = setUp();
  const { getPresence, batchGetPresence } = ports;
  await loadPresenceMany([didNamed('2')]);
  batchGetPresence.mockRejectedValue(new Error('offline'));
  const redraw = vi.fn();
  const stop = observePresence(didNamed('1'), redraw);
  getPresence.mockRejectedValue(new Error('offline'));
  await vi.advanceTimersByTimeAsync(60_000);
  expect(presenceSnapshot(didNamed('1'))).toMatchObject(SHOWN);
  redraw.mockClear();
  await vi.advanceTimersByTimeAsync(30_000);
  await loadPresenceMany([didNamed('2')]);
  expect(['1', '2'].map((name) => presenceSnapshot(didNamed(name))?.coarse)).toEqual([
    'recent',
    'recent',
  ]);
  expect(redraw).toHaveBeenCalledOnce();
  stop();
});

test('an identity never sees what another was shown', async () => {
  const { setPresenceViewer, loadPresenceMany, presenceSnapshot, batchGetPresence, getVersion } =
    setUp();
  setPresenceViewer('ann');
  await loadPresenceMany([didNamed('1')]);
  batchGetPresence.mockImplementation(async () => {
    setPresenceViewer('ben');
    return new Map([[didHex(didNamed('2')), ONLINE]]);
  });
  const before = getVersion();
  await loadPresenceMany([didNamed('2')]);
  expect([presenceSnapshot(didNamed('1')), presenceSnapshot(didNamed('2'))]).toEqual([
    undefined,
    undefined,
  ]);
  expect(getVersion()).toBe(before + 1);
});
