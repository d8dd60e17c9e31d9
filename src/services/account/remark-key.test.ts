import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { generateAccountIk } from '@/services/crypto';
import { cacheRemarkPdk, clearRemarkPdk, loadRemarkPdk, storeRemarkPdk } from './remark-key';

const DID = canonicalDid('ab'.repeat(16));

test('every device of an identity derives the same key, or is given it', async () => {
  const accountIk = generateAccountIk();
  await cacheRemarkPdk(accountIk, DID);
  const key = await loadRemarkPdk(DID);
  expect(key).toHaveLength(32);

  await clearRemarkPdk(DID);
  expect(await loadRemarkPdk(DID)).toBeNull();

  await storeRemarkPdk(DID, Buffer.from(key ?? []).toString('hex'));
  expect(await loadRemarkPdk(DID)).toEqual(key);
});

test.each(['AB'.repeat(32), 'ab'.repeat(31), `0x${'ab'.repeat(31)}`])(
  '%s is no key',
  async (text) => {
    await clearRemarkPdk(DID);
    await expect(storeRemarkPdk(DID, text)).rejects.toThrow('无效的账号数据密钥');
    expect(await loadRemarkPdk(DID)).toBeNull();
  },
);
