import { afterEach, expect, test, vi } from 'vitest';
import { registerMediaGlobals } from '@/platform/calls/sfu-media';
import { BOOT_T, getBootSteps, markBootStep } from './boot-clock';

vi.mock('./byte-buffer', () => ({}));
vi.mock('@/platform/primitives', async () => {
  const { randomBytes } = await import('node:crypto');
  return { primitives: { randomBytes } };
});
vi.mock('@/platform/calls/sfu-media', () => ({ registerMediaGlobals: vi.fn() }));

afterEach(() => void vi.unstubAllGlobals());

test('a runtime gets what it lacks, but for calls, without which the app starts', async () => {
  vi.stubGlobal('crypto', undefined);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const missing = new Error('no native part');
  vi.mocked(registerMediaGlobals).mockImplementation(() => {
    throw missing;
  });

  Reflect.deleteProperty(AbortSignal, 'timeout');
  Reflect.deleteProperty(AbortSignal.prototype, 'throwIfAborted');
  Reflect.deleteProperty(AbortSignal.prototype, 'reason');

  await import('./crypto-polyfill');
  await import('./relay-polyfills');
  const media = await import('./media-globals');
  const late = AbortSignal.timeout(5);

  const words = crypto.getRandomValues(new Uint32Array(8).subarray(4));
  expect(new Set(words).size).toBe(4);
  expect([...new Uint32Array(words.buffer, 0, 4)]).toEqual([0, 0, 0, 0]);
  expect(crypto.randomUUID()).toMatch(
    /^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/,
  );
  expect(media).toMatchObject({ liveKitGlobalsReady: false, liveKitGlobalsError: missing });

  await vi.waitFor(() => expect(() => late.throwIfAborted()).toThrow('TimeoutError'));

  markBootStep('livekit');
  const steps = getBootSteps();
  expect(steps.map(({ name }) => name)).toEqual(['cryptoPolyfill', 'wakuPolyfills', 'livekit']);
  expect(steps[0]?.t).toBeGreaterThanOrEqual(BOOT_T);
});
