import { expect, test, vi } from 'vitest';
import { createSyncTiming } from './sync-timing';

function setUp() {
  let time = 1000;
  const diag = vi.fn();
  const timing = createSyncTiming({ diag, now: () => time });
  function pass(ms: number) {
    time += ms;
  }
  return { timing, diag, pass };
}

test('adds up a run and reports it once', async () => {
  const { timing, diag, pass } = setUp();
  timing.addSyncMs('merge', 99);
  timing.addSyncMsIfActive('secureGet', 99);
  timing.beginSyncTiming();

  const lock = timing.lockTimer();
  pass(10);
  lock.entered();
  timing.noteTimeline('lockIn');
  timing.timedSync('merge', () => pass(20));
  const failing = timing.timed('merge', async () => {
    pass(5);
    throw new Error('offline');
  });
  await expect(failing).rejects.toThrow('offline');
  timing.addSyncMsIfActive('secureGet', 3);
  timing.countSync('msgs', 4);
  timing.countSync('keys', 2);
  timing.countSync('groups', 1);
  timing.bumpSync('swarmHit');
  timing.bumpSync('swarmHit', 2);
  for (const index of [2, 0, 0]) timing.noteWrapIndex(index);
  for (const count of [1000, 0, 5, 50, 250]) timing.noteSkipped(count);
  timing.reportSyncTiming({ peers: 7 });
  timing.reportSyncTiming({ peers: 8 });

  expect(timing.isSyncTimingActive()).toBe(false);
  expect(timing.getLastSyncTiming()).toEqual({
    total: 35,
    msgs: 4,
    perMsg: 9,
    phases: { lockWait: 10, merge: 25, secureGet: 3 },
    counts: { lockWait: 1, merge: 2, secureGet: 1 },
    peers: 7,
    groups: 1,
    counters: { swarmHit: 3 },
    timeline: { peerStart: [], lockIn: [10], lockOut: [], peerEnd: [] },
  });
  expect(diag).toHaveBeenCalledOnce();
  const [stage, level, text, { ctx }] = diag.mock.calls[0] ?? [];
  expect([stage, level, text]).toEqual(['receive', 'warn', '离线同步分段耗时']);
  expect(Object.entries(ctx).map((pair) => pair.join('='))).toEqual([
    'total=35ms',
    'peers=7',
    'groups=1',
    'pages=0',
    'msgs=4',
    'keys=2',
    'perMsg=9ms',
    'wrapIdx=0:2 2:1',
    'skipped=500+:1 0:1 1-9:1 10-99:1 100-499:1',
    'skippedMax=1000',
    'n_swarmHit=3',
    'tl_s=-',
    'tl_in=10',
    'tl_out=-',
    'tl_e=-',
    'lockWait=10ms/1',
    'merge=25ms/2',
    'secureGet=3ms/1',
  ]);
});

test('a run without messages has no time per message, and a short timeline', () => {
  const { timing, diag } = setUp();
  timing.beginSyncTiming();
  for (let n = 0; n < 13; n += 1) timing.noteTimeline('peerStart');
  timing.reportSyncTiming({ peers: 0 });
  expect(timing.getLastSyncTiming()).toMatchObject({ perMsg: 0 });
  expect(timing.getLastSyncTiming()?.timeline.peerStart).toHaveLength(12);
  expect(diag.mock.calls[0]?.[3].ctx).toMatchObject({ perMsg: '-', wrapIdx: '-' });
});
