import { secp256k1 } from '@noble/curves/secp256k1.js';
import { bytesToHex, hexToBytes, utf8ToBytes } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { primitives } from '@/platform/primitives';
import { createWalletProvider } from './wallet-kit-provider';

const options = {
  name: 'test',
  projectId: 'local',
  metadata: { name: 'App', description: '', url: '', icons: [], redirect: { native: 'app://' } },
};

/** Presses a button of the test wallet in the browser. In Node the wallet agrees by itself. */
async function press(label: string): Promise<void> {
  if (typeof document === 'undefined') return;
  const { page } = await import('vitest/browser');
  await page.getByRole('button', { name: label }).click();
}

const namespace = (...chains: string[]) => ({ chains, methods: ['personal_sign'], events: [] });

test('on the local network a wallet in the app connects and signs', async () => {
  const wallet = await createWalletProvider({ ...options, isLocal: true });
  expect(wallet.session).toBeNull();
  const required = namespace('eip155:1');
  const connected = wallet.connect({ required, optional: namespace('eip155:1', 'eip155:97') });
  await press('Connect');
  await connected;
  const { accounts = [], chains } = wallet.session ?? {};
  expect(chains).toEqual(['eip155:1', 'eip155:97']);
  const address = accounts[0]?.split(':')[2] ?? '';

  const signed = wallet.request({ method: 'personal_sign', params: ['0x6869', address] });
  await press('Sign');
  const signature = hexToBytes(String(await signed).slice(2));
  const digest = primitives.keccak256(utf8ToBytes('\x19Ethereum Signed Message:\n2hi'));
  const recovered = Uint8Array.of((signature[64] ?? 0) - 27, ...signature.subarray(0, 64));
  const signer = secp256k1.recoverPublicKey(recovered, digest, { prehash: false });
  const point = secp256k1.Point.fromBytes(signer).toBytes(false).subarray(1);
  expect(address).toBe(`0x${bytesToHex(primitives.keccak256(point).subarray(12))}`);

  await wallet.disconnect();
  expect(wallet.session).toBeNull();
});
