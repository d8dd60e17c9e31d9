import { expect, test, vi } from 'vitest';
import { playMediaStore, refuses } from '@/services/media/transfer/store-fixture';
import { uploadSealed } from './sealed-upload';

const store = await playMediaStore();

vi.mock('./media-gateway', () => ({
  mediaKey: (sha256: string) => sha256,
  presignMedia: (key: string) => store.presignMedia(key),
}));

test('a picture or voice note outlasts a server that is busy for a moment', async () => {
  for (const level of ['info', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  store.faults.push(refuses(503));
  const { sha256, size } = await uploadSealed(new Uint8Array(3));
  expect(size).toBe(3);
  expect(store.objects.has(sha256)).toBe(true);
  store.stop();
});
