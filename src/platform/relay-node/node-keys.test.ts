import { utf8ToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { nodeKeysOf } from './node-keys';

test('all nodes with one key share its signature of a message', async () => {
  const key = () => nodeKeysOf('07'.repeat(32)).privateKey;
  const sign = async (text: string) => key().sign(utf8ToBytes(text));
  expect(await sign('first')).toBe(await sign('first'));
  expect(await key().publicKey.verify(utf8ToBytes('second'), await sign('second'))).toBe(true);
});
