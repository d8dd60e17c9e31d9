import { gunzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { fileSystem } from './file-system';
import { nativeLog } from './native-log';

test('the export holds what both channels were given, and the oldest lines go first', async () => {
  nativeLog?.open('test');
  nativeLog?.write('detail', '{"ev":"log","msg":"你好"}\n');
  const long = 'x'.repeat(40_000);
  for (let n = 1; n <= 70; n++) nativeLog?.write('key', `{"n":${n},"long":"${long}"}\n`);

  const uri = (await nativeLog?.exportBundle({ sink: 'native' })) ?? '';
  const { status, key, detail } = JSON.parse(new TextDecoder().decode(fileSystem.read(uri)));
  expect({ status, detail }).toEqual({
    status: { sink: 'native' },
    detail: [{ ev: 'log', msg: '你好' }],
  });
  expect([key.length, key[0].n, key.at(-1).n]).toEqual([64, 7, 70]);
});

test('what is new goes out packed, if it is worth sending', async () => {
  nativeLog?.open('prod');
  const write = (...lines: object[]) =>
    nativeLog?.write('key', lines.map((line) => `${JSON.stringify(line)}\n`).join(''));
  const pack = (sinceT: number) =>
    nativeLog?.buildUploadBundle({ sinceT, onlyIfEvent: true, manifest: { reason: 'startup' } });
  write({ t: 1, ev: 'old' }, { t: 2, ev: 'proc.start' });
  expect(await pack(1)).toBeNull();

  write({ t: 3, ev: 'error', msg: '出错' }, { t: 4, ev: 'error', fatal: true });
  const bundle = await pack(1);
  expect(bundle).toMatchObject({ lines: 3, errors: 2, crashes: 1, lastT: 4, truncated: false });
  const path = bundle?.path ?? '';
  const text = new TextDecoder().decode(gunzipSync(fileSystem.read(path)));
  expect(
    text
      .trimEnd()
      .split('\n')
      .map((line) => JSON.parse(line)),
  ).toEqual([
    { reason: 'startup' },
    { t: 2, ev: 'proc.start' },
    { t: 3, ev: 'error', msg: '出错' },
    { t: 4, ev: 'error', fatal: true },
  ]);
  await nativeLog?.discardUploadBundle(path);
  expect(fileSystem.info(path)).toBeNull();
});

test('once cleared, nothing is left of it, and it goes on', async () => {
  nativeLog?.open('test');
  const folder = nativeLog?.open('prod') as string;
  nativeLog?.write('key', '{"t":1,"ev":"error"}\n');
  const made = [
    await nativeLog?.exportBundle({}),
    (await nativeLog?.buildUploadBundle({ sinceT: 0, onlyIfEvent: true, manifest: {} }))?.path,
  ];
  nativeLog?.clear();
  expect(made.map((uri = '') => fileSystem.info(uri))).toEqual([null, null]);
  expect(fileSystem.list(`${fileSystem.documentFolder}app-log/`)).toEqual(['prod']);
  nativeLog?.write('key', '{"t":2}\n');
  const [file = ''] = fileSystem.list(folder);
  expect(new TextDecoder().decode(fileSystem.read(folder + file))).toBe('{"t":2}\n');
});
