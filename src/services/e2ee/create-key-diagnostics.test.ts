import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createKeyDiagnostics } from './create-key-diagnostics';

const keys = (deviceId: string, ...opks: string[]) => ({ deviceId, spkPub: '5b', opks });

function setUp(stored = '') {
  let text = stored;
  let writes = 0;
  const diagnostics = createKeyDiagnostics(
    {
      getString: async () => text,
      setString: async (_, next) => {
        text = next;
        writes += 1;
      },
      remove: async () => {
        text = '';
      },
    },
    () => 7,
    async () => {},
  );
  /** Reads the recorded public keys, once all running writes are done. */
  const list = async (): Promise<{ deviceId: string }[]> => {
    await new Promise((resolve) => setTimeout(resolve));
    return JSON.parse(text);
  };
  return { ...diagnostics, list, text: () => text, writes: () => writes };
}

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterAll(() => {
  vi.restoreAllMocks();
});

test('notes the same keys once', async () => {
  const { keyDiagnostic, list } = setUp();
  keyDiagnostic('saved', keys('0a', '01'));
  keyDiagnostic('saved', keys('0a', '01'));
  keyDiagnostic('saved', keys('0a', '01', '02'));
  expect(await list()).toEqual([
    { t: 7, event: 'saved', deviceId: '0a', spkPub: '5b', opks: ['01'] },
    { t: 7, event: 'saved', deviceId: '0a', spkPub: '5b', opks: ['01', '02'] },
  ]);
});

test('keeps the last 64, and forgets after 128 others what it has noted', async () => {
  const { keyDiagnostic, list, writes } = setUp('{}');
  for (let n = 0; n <= 128; n++) keyDiagnostic('saved', keys(`${n}`));
  keyDiagnostic('saved', keys('128'));
  keyDiagnostic('saved', keys('0'));
  const devices = (await list()).map(({ deviceId }) => deviceId);
  expect(devices).toHaveLength(64);
  expect(devices.slice(-2)).toEqual(['128', '0']);
  expect(writes()).toBe(1);
});

test('keeps fewer of long ones', async () => {
  const { keyDiagnostic, list } = setUp();
  for (const device of ['0a', '0b', '0c'])
    keyDiagnostic('saved', keys(device, '0'.repeat(200_000)));
  expect((await list()).map(({ deviceId }) => deviceId)).toEqual(['0b', '0c']);
});

test('clearing also takes what waits, and what is met again is noted again', async () => {
  const { clearKeyDiagnostics, keyDiagnostic, list, text } = setUp();
  keyDiagnostic('saved', keys('0a'));
  const cleared = clearKeyDiagnostics();
  keyDiagnostic('saved', keys('0b'));
  await cleared;
  expect(text()).toBe('');
  keyDiagnostic('saved', keys('0b'));
  expect(await list()).toMatchObject([{ deviceId: '0b' }]);
});

test('a damaged list stays as it is, with a warning', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { keyDiagnostic, list, text } = setUp('{');
  keyDiagnostic('saved', keys('0a'));
  await expect(list()).rejects.toThrow(SyntaxError);
  expect(text()).toBe('{');
  expect(warn).toHaveBeenCalledWith('[key-diagnostic] public snapshot could not be persisted');
});
