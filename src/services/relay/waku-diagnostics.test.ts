import { expect, onTestFinished, test } from 'vitest';
import { configureBuild } from '@/core/build-config';
import { canonicalDid } from '@/lib/did';
import { startLocalNetwork } from '../../../localnet/network';

test('the check hears itself, and its end leaves the account alone', async () => {
  const network = await startLocalNetwork();
  onTestFinished(() => network.stop());
  configureBuild(network.config);
  const { wakuTransport } = await import('@/platform/waku');
  const { createWakuDiagnostics } = await import('./waku-diagnostics');
  onTestFinished(() => wakuTransport.disconnect());
  await wakuTransport.connect();

  const check = createWakuDiagnostics(canonicalDid('0'.repeat(32)));
  const heard: number[] = [];
  await check.connect();
  await check.subscribe((payload) => heard.push(payload.length)).delivering;
  await check.send(new Uint8Array(26));
  await expect.poll(() => heard).toEqual([26]);
  await check.disconnect();
  expect([check.state, wakuTransport.state]).toEqual(['closed', 'connected']);
  await wakuTransport.publish('/im/1/0x00/proto', new Uint8Array(1));
});
