import { expect, test, vi } from 'vitest';
import type { MessageCommands } from '@/core/message-commands';
import { fileSystem } from '@/platform/storage/file-system';
import { createLostPicture } from './lost-picture';

const ANN = `did:zq:${'a'.repeat(32)}`;
const FOLDER = `${fileSystem.cacheFolder}ImagePicker/`;

/** The same phone, also after the app has ended. */
function setUp() {
  const stored = new Map<string, unknown>();
  const start = () =>
    createLostPicture({
      kvGet: async (key) => stored.get(key) ?? null,
      kvSet: async (key, value) => void stored.set(key, value),
      kvRemove: async (key) => void stored.delete(key),
      image: async () => ({
        imageSize: async () => ({ width: 4, height: 3 }),
        saveJpeg: async (uri) => `${uri} upright`,
      }),
    });
  fileSystem.remove(FOLDER);
  fileSystem.makeFolder(FOLDER);
  return { start, send: vi.fn<MessageCommands['sendMediaMessage']>(async () => ({ ok: true })) };
}

async function putFile(name: string, size = 1): Promise<void> {
  // Files are told apart by their time.
  await new Promise((resolve) => setTimeout(resolve, 5));
  fileSystem.write(FOLDER + name, new Uint8Array(size));
}

test('a picture that outlives the app waits in its chat, once, until it is sent', async () => {
  const { start, send } = setUp();
  await putFile('earlier.jpeg');
  await new Promise((resolve) => setTimeout(resolve, 5));
  void start().withCameraFor(ANN, 'chat', () => new Promise(() => {}));
  await putFile('lost.jpeg');
  await putFile('avatar.jpeg');
  for (const app of [start(), start()]) await app.findLostPicture(ANN, send);
  const lost = `${FOLDER}lost.jpeg upright`;
  expect(send.mock.calls).toEqual([['chat', lost, 'image/jpeg', 4, 3, { isUnsent: true }]]);
  expect(fileSystem.list(FOLDER)).not.toContain('lost.jpeg');
});

test('nothing comes of a camera that answered, or that took no picture', async () => {
  const { start, send } = setUp();
  const app = start();
  await app.findLostPicture(ANN, send);
  const trip = app.withCameraFor(ANN, 'chat', async () => {
    await putFile('answered.jpeg');
    // The page comes anew while the camera is open.
    await app.findLostPicture(ANN, send);
    throw new Error('no camera');
  });
  await expect(trip).rejects.toThrow('no camera');
  await start().findLostPicture(ANN, send);

  void start().withCameraFor(ANN, 'chat', () => new Promise(() => {}));
  await putFile('empty.jpeg', 0);
  await putFile('avatar.jpeg');
  await start().findLostPicture(ANN, send);
  expect(send).not.toHaveBeenCalled();
});
