import { expect, test, vi } from 'vitest';
import type { MediaAsset } from '@/platform/media/media-library';
import { fileSystem } from '@/platform/storage/file-system';
import { FILE_MAX_BYTES } from '@/services/chat/codecs/media-limits';
import { createAlbumSelection } from './album-selection';

const asset = (name: string, mediaType: MediaAsset['mediaType'] = 'photo', size = 1) => {
  const uri = `file:///album/${name}`;
  sizes.set(uri, size);
  const measures = { width: 4, height: 3, duration: mediaType === 'video' ? 75.4 : 0 };
  return { id: name, uri, mediaType, ...measures, creationTime: 0, modificationTime: 0 };
};
const sizes = new Map<string, number>();

async function setUp(before: MediaAsset[] = []) {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(fileSystem, 'info').mockImplementation((uri) => ({
    ...{ isDirectory: false, size: sizes.get(uri) ?? 0, createdAt: 0, modifiedAt: 0 },
  }));
  const ports = {
    before,
    fileOf: vi.fn(async (id: string): Promise<string | null> => `file:///album/${id}`),
    takeChosen: vi.fn((): MediaAsset[] => []),
    onProblem: vi.fn(),
    onSend: vi.fn(),
  };
  const selection = createAlbumSelection(ports);
  let access = 0;
  const change = (isGranted = true) => {
    access += 1;
    const own = access;
    return selection.open(isGranted, () => access === own);
  };
  await change();
  const picked = () =>
    selection.picked
      .get()
      .map(({ id }) => id)
      .join(' ');
  return { selection, ports, change, picked };
}

test('what is picked goes out once, in its order, with all touches before', async () => {
  const { selection, ports } = await setUp();
  const film = asset('film', 'video');
  for (const touched of [asset('a'), film, asset('b'), asset('a')]) selection.toggle(touched);
  await Promise.all([selection.send('  Look!  '), selection.send('')]);
  expect(ports.onSend.mock.calls).toEqual([
    [
      [
        { uri: film.uri, mime: 'video/mp4', w: 4, h: 3, durationMs: 75_400 },
        { uri: 'file:///album/b', mime: 'image/jpeg', w: 4, h: 3 },
      ],
      'Look!',
    ],
  ]);
});

test('the tenth and what is too large stay behind', async () => {
  const { selection, ports, picked } = await setUp();
  selection.toggle(asset('large', 'photo', FILE_MAX_BYTES + 1));
  selection.toggle(asset('long', 'video', FILE_MAX_BYTES + 1));
  for (const name of 'abcdefghi') selection.toggle(asset(name));
  await vi.waitFor(() => expect(picked()).toBe('long a b c d e f g h'));
  expect(ports.onProblem.mock.calls).toEqual([[expect.stringContaining('25')]]);
});

test('of more than nine chosen files nine go out, and one message says so', async () => {
  const { selection, ports, change, picked } = await setUp();
  ports.takeChosen.mockReturnValueOnce([...'abcdefghijkl'].map((name) => asset(name)));
  await change();
  await selection.send('');
  expect(picked()).toBe('a b c d e f g h i');
  expect(ports.onProblem.mock.calls).toEqual([[expect.stringContaining('9')]]);
});

test('what was picked before the app was locked goes out after it, in its order', async () => {
  const { selection, ports } = await setUp([asset('b'), asset('a')]);
  selection.toggle(asset('c'));
  await selection.send('');
  const [[sent]] = ports.onSend.mock.calls as [[{ uri: string }[]]];
  expect(sent.map(({ uri }) => uri.at(-1)).join('')).toBe('bac');
});

test('what the browser cannot show stays behind', async () => {
  const { selection, ports, picked } = await setUp();
  const unknown = { width: 0, height: 0 };
  selection.toggle({ ...asset('a.heic'), ...unknown });
  selection.toggle({ ...asset('a.avi', 'video'), ...unknown });
  selection.toggle(asset('b'));
  await vi.waitFor(() => expect(picked()).toBe('b'));
  expect(ports.onProblem.mock.calls).toEqual([
    [expect.stringContaining('图片，请作为文件发送')],
    [expect.stringContaining('视频，请作为文件发送')],
  ]);
});

test('after a change of access, what may be seen stays and what was chosen arrives', async () => {
  const { selection, ports, change, picked } = await setUp();
  for (const name of 'abc') selection.toggle(asset(name));
  await vi.waitFor(() => expect(picked()).toBe('a b c'));

  ports.fileOf.mockImplementation(async (id) => {
    if (id === 'b') throw new Error('gone');
    return null;
  });
  ports.takeChosen.mockReturnValueOnce([asset('c'), asset('d')]);
  // The access to photos changes again before the first change is handled, so the first call
  // returns false.
  expect(await Promise.all([change(), change()])).toEqual([false, true]);
  await vi.waitFor(() => expect(picked()).toBe('a c d'));

  await change(false);
  expect(picked()).toBe('');
});
