import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderHook } from 'vitest-browser-react';
import { WalletKitContext } from '@/platform/wallet/wallet-kit-hooks';
import { createWalletProvider } from '@/platform/wallet/wallet-kit-provider';
import { peekWalletSession, reset } from '@/services/wallet/wallet-connector';
import { appKit } from '@/services/wallet/wallet-kit';
import { useReauth } from './use-reauth';

vi.mock('@/platform/wallet/wallet-kit-provider', { spy: true });

const IDENTITY = { method: 'wallet', owner: '', walletId: 'metamask' } as const;

const openScreen = () =>
  renderHook(useReauth, {
    wrapper: ({ children }) => <WalletKitContext value={appKit}>{children}</WalletKitContext>,
  });

/** Answers the wallet's newest question. */
const answer = (name: 'Cancel' | 'Connect') => page.getByRole('button', { name }).last().click();

test('a wallet connection that could not start is started anew at the next attempt', async () => {
  const { result } = await openScreen();
  vi.mocked(createWalletProvider).mockRejectedValueOnce(new Error('storage is busy'));
  await expect(result.current.acquire(IDENTITY)).rejects.toThrow('storage is busy');

  const credential = result.current.acquire(IDENTITY);
  await answer('Connect');
  expect(await credential).toMatchObject({ kind: 'wallet', address: /^0x/ });
});

test('an attempt that fails late does not end the connection of a newer screen', async () => {
  await reset();
  const [below, above] = [await openScreen(), await openScreen()];
  const refused = expect(below.result.current.acquire(IDENTITY)).rejects.toThrow('refused');
  await expect.element(page.getByRole('button', { name: 'Connect' })).toBeVisible();
  const credential = above.result.current.acquire(IDENTITY);
  await expect.poll(() => page.getByRole('button', { name: 'Connect' }).all()).toHaveLength(2);
  await answer('Connect');
  await credential;
  await answer('Cancel');
  await refused;
  expect(await peekWalletSession()).not.toBeNull();
});
