import { expect, test, vi } from 'vitest';
import type { WalletSession } from '@/platform/wallet/wallet-kit-provider';
import { createMobileAppKit } from './create-wallet-kit';
import { fakePhone, fakeProvider, sessionWith } from './wallet-fixture';
import { METAMASK, OKX, OTHER_WALLET } from './wallet-spec';

function setUp(approve: () => Promise<WalletSession>) {
  vi.spyOn(console, 'warn').mockReturnValue();
  const provider = fakeProvider(sessionWith('from before'), approve);
  const { opening, openUrl } = fakePhone(['metamask://', 'wc:']);
  const kit = createMobileAppKit({
    createProvider: async () => provider,
    chains: ['eip155:56', 'eip155:137'],
    wallets: [METAMASK, OKX, OTHER_WALLET],
    opening,
    markBootStep() {},
  });
  const seen: string[] = [];
  kit.subscribe(() => {
    const { isOpen, account } = kit.getSnapshot();
    seen.push(`${isOpen ? 'open' : 'closed'} ${account.isConnected ? 'connected' : 'alone'}`);
  });
  return { kit, provider, openUrl, seen };
}

test('connects the wallet that was chosen', async () => {
  let approve = (_: WalletSession) => {};
  const { kit, provider, openUrl, seen } = setUp(
    () =>
      new Promise((resolve) => {
        approve = resolve;
      }),
  );
  await kit.open();
  await expect.poll(() => kit.getSnapshot().pairingUri).not.toBeNull();
  expect(kit.getSnapshot().wallets).toEqual([METAMASK, OTHER_WALLET]);
  await kit.choose(METAMASK);
  expect(openUrl).toHaveBeenCalledWith(expect.stringMatching(/^metamask:\/\/wc\?uri=/));
  approve(sessionWith('MetaMask Wallet', ['eip155:56']));
  await expect.poll(() => kit.getSnapshot().account.isConnected).toBe(true);
  // If the list of wallets closed before one is connected, screens would think the user cancelled.
  expect(seen).not.toContain('closed alone');
  expect(kit.getSnapshot()).toMatchObject({
    isOpen: false,
    account: { address: expect.stringMatching(/^0x/), chainId: 'eip155:56' },
    provider,
    wallet: { name: 'MetaMask Wallet', redirect: { native: 'metamask://' } },
  });
  expect(kit.isOnThisPhone()).toBe(true);

  provider.end();
  expect(kit.getSnapshot().account).toEqual({ isConnected: false });
});

test('a wallet that the app does not know gets the address as it is', async () => {
  const { kit, openUrl } = setUp(() => new Promise(() => {}));
  await kit.open();
  await expect.poll(() => kit.getSnapshot().pairingUri).not.toBeNull();
  await kit.choose(OTHER_WALLET);
  expect(openUrl.mock.calls).toEqual([[kit.getSnapshot().pairingUri]]);
});

test('a refusal closes the list, a fault can be tried again', async () => {
  const answers = [new Error('offline'), Object.assign(new Error('no'), { code: 4001 })];
  const { kit } = setUp(async () => Promise.reject(answers.shift()));
  await kit.open();
  await expect.poll(() => kit.getSnapshot()).toMatchObject({ isOpen: true, hasFailed: true });
  await kit.open();
  await expect.poll(() => kit.getSnapshot()).toMatchObject({ isOpen: false, hasFailed: false });
});

test('an approval after the list was closed connects nothing', async () => {
  let approve = (_: WalletSession) => {};
  const { kit, provider } = setUp(
    () =>
      new Promise((resolve) => {
        approve = resolve;
      }),
  );
  await kit.open();
  await expect.poll(() => kit.getSnapshot().pairingUri).not.toBeNull();
  kit.close();
  approve(sessionWith('MetaMask'));
  await expect.poll(() => provider.disconnect.mock.calls.length).toBe(2);
  expect(provider.session).toBeNull();
  expect(kit.getSnapshot().account.isConnected).toBe(false);
});
