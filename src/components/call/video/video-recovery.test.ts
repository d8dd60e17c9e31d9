import { expect, onTestFinished, test, vi } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { createVideoRecovery } from './video-recovery';

const PEER = canonicalDid('b'.repeat(32));

test('a video counts as running once more frames of one track are decoded', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const frames = { old: 100, new: 7 };
  const createPublication = (name: keyof typeof frames) => ({
    kind: 'video',
    isMuted: false,
    isSubscribed: true,
    track: {
      getRTCStatsReport: async () =>
        new Map([['1', { type: 'inbound-rtp', framesDecoded: frames[name] }]]),
    },
  });
  const trackPublications = new Map([
    ['1', createPublication('old')],
    ['2', createPublication('new')],
  ]);
  const remoteParticipants = new Map([['x', { identity: `${PEER}#01`, trackPublications }]]);
  const endRequest = vi.fn();
  const watch = createVideoRecovery({
    client: { raw: { remoteParticipants } as never },
    requestPicture: () => endRequest,
  });

  const onReady = vi.fn();
  const stop = watch(PEER, onReady);
  await vi.advanceTimersByTimeAsync(1000);
  expect(onReady).not.toHaveBeenCalled();
  frames.new += 1;
  await vi.advanceTimersByTimeAsync(250);
  expect(onReady).toHaveBeenCalledOnce();

  stop();
  frames.new += 1;
  await vi.advanceTimersByTimeAsync(1000);
  expect(onReady).toHaveBeenCalledOnce();
  expect(endRequest).toHaveBeenCalledTimes(2);
});
