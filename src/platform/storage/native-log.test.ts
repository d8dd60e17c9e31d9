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
