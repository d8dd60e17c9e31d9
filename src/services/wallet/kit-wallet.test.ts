import { expect, test, vi } from 'vitest';
import { createDeferred } from '@/lib/deferred';
import type { WalletSession } from '@/platform/wallet/wallet-kit-provider';
import { createMobileAppKit } from './create-wallet-kit';
import { connectKitWallet, kitWalletId } from './kit-wallet';
import { foregroundByScheme } from './wallet-connector';
import { fakePhone, fakeProvider, sessionWith } from './wallet-fixture';
import { signaturesAsked } from './wallet-signatures';
import { METAMASK } from './wallet-spec';

vi.mock('./wallet-connector', async (original) => ({
  ...(await original<object>()),
  foregroundByScheme: vi.fn(),
}));

function setUp(approve?: () => Promise<WalletSession>) {
  const provider = fakeProvider(sessionWith('from before'), approve);
  const kit = createMobileAppKit({
    createProvider: async () => provider,
    chains: ['eip155:1'],
    wallets: [],
    opening: fakePhone([]).opening,
    markBootStep() {},
  });
  return { kit, provider };
}

test.each([
  ['MetaMask Wallet', 'metamask'],
  ['OKX', 'okx'],
  ['my trust wallet', 'trust'],
  ['Coinbase', 'coinbase'],
  ['Coinbase Wallet', undefined],
  ['', undefined],
])('a wallet called "%s" has the id %s', (name, id) => {
  expect(kitWalletId(name)).toBe(id);
});

test('a wallet from the list signs for its address', async () => {
  const { kit, provider } = setUp(async () => sessionWith('OKX Wallet', ['eip155:56']));
  const wallet = await connectKitWallet(kit, new AbortController().signal);
  expect(wallet).toMatchObject({ evmChains: [56], walletId: 'okx' });

  provider.request.mockResolvedValue('0x0aFF');
  expect(await wallet?.sign(Uint8Array.of(1, 255), 'eip155:56')).toEqual(Uint8Array.of(10, 255));
  const params = ['0x01ff', wallet?.address];
  expect(provider.request).toHaveBeenCalledWith({ method: 'personal_sign', params }, 'eip155:56');
  provider.end();
  await expect(wallet?.sign(Uint8Array.of(1))).rejects.toThrow('未连接钱包');
});

test.each([
  ['on this phone is opened', true, [['metamask://']]],
  ['on another phone is not', false, []],
])('a wallet %s when it has to sign', async (_, isHere, opened) => {
  const approval = createDeferred<WalletSession>();
  const { kit, provider } = setUp(() => approval.promise);
  const connected = connectKitWallet(kit, new AbortController().signal);
  await expect.poll(() => kit.getSnapshot().pairingUri).not.toBeNull();
  if (isHere) await kit.choose(METAMASK);
  approval.resolve({ ...sessionWith('MetaMask'), redirect: { native: 'metamask://' } });
  const wallet = await connected;
  provider.request.mockResolvedValue('0x01');
  vi.mocked(foregroundByScheme).mockClear();
  await wallet?.sign(Uint8Array.of(1));
  expect(vi.mocked(foregroundByScheme).mock.calls).toEqual(opened);
});

test('a wallet on the table is waited for, which screens tell, but not for ever', async () => {
  vi.useFakeTimers();
  const { kit, provider } = setUp();
  const wallet = await connectKitWallet(kit, new AbortController().signal);
  provider.request.mockImplementation(() => new Promise<never>(() => {}));
  const late = expect(wallet?.sign(Uint8Array.of(1))).rejects.toThrow('签名超时');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(signaturesAsked.get()).toBe(1);
  await vi.advanceTimersByTimeAsync(60_000);
  await late;
  expect(signaturesAsked.get()).toBe(0);

  provider.disconnect.mockImplementation(() => new Promise<never>(() => {}));
  void connectKitWallet(kit, new AbortController().signal);
  await vi.advanceTimersByTimeAsync(8000);
  expect(kit.getSnapshot().isOpen).toBe(true);
  vi.useRealTimers();
});

test('whoever closes the list, or leaves its screen, connects nothing', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { kit } = setUp(() => new Promise(() => {}));
  const closed = connectKitWallet(kit, new AbortController().signal);
  await expect.poll(() => kit.getSnapshot().pairingUri).not.toBeNull();
  kit.close();
  expect(await closed).toBeNull();

  const screen = new AbortController();
  const left = connectKitWallet(kit, screen.signal);
  await expect.poll(() => kit.getSnapshot().isOpen).toBe(true);
  screen.abort();
  expect(await left).toBeNull();
  expect(kit.getSnapshot().isOpen).toBe(false);
});
