import { beforeEach, expect, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createPeerLinkWatch } from './peer-link-watch';
import { createPeerPresenceWatch } from './peer-presence-watch';

const BEN = canonicalDid('2'.repeat(32));
const CEM = canonicalDid('3'.repeat(32));
const CALL = { phase: 'connected', meetingId: 'm', peerDid: BEN } as const;

beforeEach(() => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  vi.useFakeTimers();
  return () => void vi.useRealTimers();
});

test('a peer who leaves the room for three seconds is gone', () => {
  const onPeerGone = vi.fn();
  const watch = createPeerPresenceWatch({ onPeerGone });
  watch.observeConn('connected');
  watch.observeCall(CALL);
  // A peer who hasn't joined yet can't have left.
  vi.advanceTimersByTime(60_000);

  watch.observePeers([canonicalDid(BEN.toUpperCase())]);
  watch.observePeers([CEM]);
  vi.advanceTimersByTime(2999);
  watch.observePeers([BEN]);
  watch.observePeers([]);
  vi.advanceTimersByTime(2000);
  // While this device is disconnected, it can't tell whether the peer is there.
  watch.observeConn('reconnecting');
  vi.advanceTimersByTime(10_000);
  watch.observeConn('connected');
  vi.advanceTimersByTime(2999);
  expect(onPeerGone).not.toHaveBeenCalled();

  vi.advanceTimersByTime(1);
  expect(onPeerGone).toHaveBeenCalledExactlyOnceWith('m');
  watch.reset();
  expect(vi.getTimerCount()).toBe(0);
});

test('a link that is lost shows at once, and is reported after fifteen seconds', () => {
  const lost = { meetingId: 'm', did: BEN, isLocal: false, quality: 'lost' };
  const ports = { onWeakChange: vi.fn(), onLost: vi.fn(), qualitySnapshot: vi.fn(() => [lost]) };
  const watch = createPeerLinkWatch(ports);
  watch.observeConn('connected');
  watch.observeCall(CALL);
  expect(ports.onWeakChange.mock.calls).toEqual([[true]]);

  const news = [{ did: CEM }, { isLocal: true }, { meetingId: 'other' }];
  for (const other of news) watch.observeQuality({ ...lost, quality: 'good', ...other });
  vi.advanceTimersByTime(14_999);
  expect(ports.onLost).not.toHaveBeenCalled();
  watch.observeQuality({ ...lost, quality: 'poor' });
  expect(ports.onWeakChange.mock.calls).toEqual([[true], [false]]);

  watch.observeQuality(lost);
  vi.advanceTimersByTime(15_000);
  watch.observeQuality(lost);
  vi.advanceTimersByTime(60_000);
  expect(ports.onLost).toHaveBeenCalledExactlyOnceWith('m');
  watch.reset();
  watch.observeQuality(lost);
  expect(ports.onWeakChange.mock.lastCall).toEqual([false]);
});
