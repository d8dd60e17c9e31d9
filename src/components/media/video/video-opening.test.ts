import { beforeEach, expect, test, vi } from 'vitest';
import { CodedError } from '@/lib/errors';
import { TransferStorageError } from '@/services/media/transfer/transfer-storage';
import { playVideoPlayer } from './player-fixture';
import { createVideoOpening, type VideoOpeningPorts } from './video-opening';

const VIDEO = { mime: 'video/mp4', ref: { sha256: 'a', ck: 'b', nonce: 'c', size: 4 } };

beforeEach(() => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
});

interface Device {
  /** Addresses of files that can be played. */
  files?: string[];
  cached?: string;
  localUri?: string;
  isPage?: boolean;
  onOpen?: (uri: string) => void;
}

async function setUp({ files = [], cached, onOpen, isPage = false, localUri }: Device) {
  const device = { files, cached };
  const access = {
    readableVideoUri: async (uri: string) => (device.files.includes(uri) ? uri : null),
    cachedVideoUri: async () => device.cached ?? null,
    resolveVideoUri: vi.fn(async (_video, onProgress) => {
      onProgress?.(0.5);
      device.cached = 'received';
      return 'received';
    }),
    invalidateVideoCache: vi.fn(async () => {
      device.cached = undefined;
    }),
  } satisfies VideoOpeningPorts['access'];
  const { player, tell } = playVideoPlayer();
  const opening = createVideoOpening({
    ...{ access, isPage, video: () => VIDEO, localUri: () => localUri },
    onOpen: onOpen ?? (() => {}),
    player: onOpen ? undefined : player,
  });
  const end = opening.follow();
  opening.checkAgain();
  const now = opening.state.get;
  await vi.waitFor(() => expect(now().checking).toBe(false));
  const idle = () => vi.waitFor(() => expect(now().loading).toBe(false));
  const shown = () => vi.waitFor(() => expect(now().shown).toBe(true));
  return { ...opening, access, player, tell, end, now, idle, shown };
}

test('the first tap fetches a video, and the second one plays it', async () => {
  const { access, player, now, open, shown } = await setUp({});
  expect(now().uri).toBeUndefined();
  open();
  open();
  await vi.waitFor(() => expect(now()).toMatchObject({ uri: 'received', loading: false }));
  expect(access.resolveVideoUri).toHaveBeenCalledTimes(1);
  expect(player.load).not.toHaveBeenCalled();
  open();
  await shown();
  expect(player.load.mock.calls).toEqual([['received']]);
});

test('an own file comes first, and the received copy when it is gone', async () => {
  const own = await setUp({ files: ['own'], localUri: 'own', cached: 'received' });
  expect(own.now().uri).toBe('own');
  const gone = await setUp({ localUri: 'own', cached: 'received' });
  expect(gone.now().uri).toBe('received');
});

test('a tile of an album hands the file on', async () => {
  const onOpen = vi.fn();
  const { open } = await setUp({ cached: 'received', onOpen });
  open();
  await vi.waitFor(() => expect(onOpen.mock.calls).toEqual([['received']]));
});

test('a page prepares its video by itself, and again after it was left', async () => {
  const { player, now, open, setActive, shown, idle } = await setUp({ isPage: true });
  open();
  await shown();
  await idle();
  setActive(false);
  expect(now().shown).toBe(false);
  await shown();
  expect(player.load).toHaveBeenCalledTimes(2);
});

test('what can’t be played is fetched anew, but only once', async () => {
  const { access, tell, now, open, shown } = await setUp({ cached: 'broken' });
  open();
  await shown();
  tell('error', new Error('no codec'));
  expect(now()).toMatchObject({ failed: true, shown: false, uri: undefined });
  open();
  await vi.waitFor(() => expect(now()).toMatchObject({ failed: false, uri: 'received' }));
  for (const [error, failed] of [
    [new Error('no codec'), true],
    [new CodedError('ERR_VIDEO_UNPLAYABLE'), 'forever'],
  ] as const) {
    open();
    await shown();
    tell('error', error);
    expect(now().failed).toBe(failed);
  }
  expect(access.resolveVideoUri).toHaveBeenCalledTimes(1);
});

test('a full disk is told apart from other failures', async () => {
  const { access, now, open, dismissNotice } = await setUp({});
  access.resolveVideoUri.mockRejectedValueOnce(new Error('offline'));
  open();
  await vi.waitFor(() => expect(now()).toMatchObject({ failed: true, isStorageFull: false }));
  const full = { stage: 'merge', requiredBytes: 1 };
  access.resolveVideoUri.mockRejectedValueOnce(
    new TransferStorageError('ERR_MEDIA_STORAGE_FULL', full),
  );
  open();
  await vi.waitFor(() => expect(now()).toMatchObject({ failed: true, isStorageFull: true }));
  dismissNotice();
  expect(now().isStorageFull).toBe(false);
});

test('nothing plays that was closed or left while it was loading', async () => {
  const { player, now, open, end } = await setUp({ cached: 'received' });
  let loaded = () => {};
  player.load.mockReturnValue(
    new Promise<void>((resolve) => {
      loaded = resolve;
    }),
  );
  open();
  await vi.waitFor(() => expect(player.load).toHaveBeenCalled());
  end();
  loaded();
  await new Promise(setImmediate);
  expect(now().shown).toBe(false);
});
