import { expect, test, vi } from 'vitest';
import { createCoinbaseConnector } from './create-coinbase-connector';

function setUp() {
  const provider = {
    request: vi.fn(async (): Promise<unknown> => ['0x1', '0x2']),
    disconnect: vi.fn(async () => Promise.reject(new Error('gone'))),
  };
  const createProvider = vi.fn(async () => provider);
  const redirect = { native: 'quendaapp://' };
  const metadata = { name: 'App', description: '', url: '', icons: ['icon'], redirect };
  return { provider, createProvider, ...createCoinbaseConnector({ metadata, createProvider }) };
}

test('connects through one provider, until it is reset', async () => {
  const { connectCoinbase, disconnectCoinbase, resetCoinbase, provider, createProvider } = setUp();
  await disconnectCoinbase();
  expect(await connectCoinbase()).toEqual({ provider, address: '0x1' });
  await disconnectCoinbase();
  await connectCoinbase();
  expect(createProvider).toHaveBeenCalledOnce();
  expect(createProvider).toHaveBeenCalledWith(
    expect.objectContaining({ appName: 'App', returnUrl: 'quendaapp://', chainIds: [1] }),
  );
  await resetCoinbase();
  await connectCoinbase();
  expect(createProvider).toHaveBeenCalledTimes(2);
  expect(provider.disconnect).toHaveBeenCalledTimes(2);
});

test('fails without an account, and tries again after a failed start', async () => {
  const { connectCoinbase, provider, createProvider } = setUp();
  createProvider.mockRejectedValueOnce(new Error('not installed'));
  await expect(connectCoinbase()).rejects.toThrow('not installed');
  provider.request.mockResolvedValueOnce([]);
  await expect(connectCoinbase()).rejects.toThrow('Coinbase Wallet 未返回账户');
});
