import { expect, test, vi } from 'vitest';
import { createLostPicture } from './lost-picture';

const ANN = `did:zq:${'a'.repeat(32)}`;
const PICTURE = { uri: 'file:///a.jpg', mimeType: null, width: 4, height: 3 };

/** The same phone, also after the app has ended. */
function setUp() {
  const stored = new Map<string, unknown>();
  const start = () =>
    createLostPicture({
      kvGet: async (key) => stored.get(key) ?? null,
      kvSet: async (key, value) => void stored.set(key, value),
      kvRemove: async (key) => void stored.delete(key),
      takeLostPicture: async () => PICTURE,
    });
  return { start, send: vi.fn(async () => ({ ok: true }) as const) };
}

test('a picture that outlives the app goes into its chat, once', async () => {
  const { start, send } = setUp();
  void start().withCameraFor(ANN, 'chat', () => new Promise(() => {}));
  for (const app of [start(), start()]) await app.findLostPicture(ANN, send);
  expect(send.mock.calls).toEqual([['chat', 'file:///a.jpg', 'image/jpeg', 4, 3]]);
});

test('nothing is sent that was meant for something else, such as an avatar', async () => {
  const { start, send } = setUp();
  const app = start();
  await app.findLostPicture(ANN, send);
  const trip = app.withCameraFor(ANN, 'chat', async () => {
    // The page comes anew while the camera is open.
    await app.findLostPicture(ANN, send);
    throw new Error('no camera');
  });
  await expect(trip).rejects.toThrow('no camera');
  await start().findLostPicture(ANN, send);
  expect(send).not.toHaveBeenCalled();
});
