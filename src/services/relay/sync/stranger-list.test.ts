import { expect, test, vi } from 'vitest';
import { verifyPayloadSig } from '@/services/crypto';
import { did16 } from '@/services/e2ee/device-signer';
import { b64ToBytes, concatU8, u64BE, utf8 } from '@/services/store/bytes';
import { playStores, refuse } from '@/services/store/servers-fixture';
import { listStrangers } from './stranger-list';

test('asks the right store when the one it knew is not', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'info').mockReturnValue();
  const answers = [refuse(409, 'ERR_WRONG_SHARD'), { strangerList: [btoa('\xab'.repeat(16))] }];
  const { session, asked, lookUps } = playStores(() => answers.shift() ?? {});
  expect(await listStrangers()).toEqual([`did:zq:${'ab'.repeat(16)}`]);
  expect([asked.length, lookUps.length]).toEqual([2, 2]);

  const [timestamp, sigSigner] = ['timestamp', 'sigSigner'].map(
    (name) => `${asked[1]?.body[name]}`,
  );
  const signed = concatU8(
    utf8('quenda:relations-stranger:v1'),
    did16(session.did),
    u64BE(timestamp ?? ''),
  );
  expect(verifyPayloadSig(session.signerPub, signed, b64ToBytes(sigSigner ?? ''))).toBe(true);
  expect(await listStrangers()).toEqual([]);
});
