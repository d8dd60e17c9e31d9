import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { renderHook } from 'vitest-browser-react';
import { WalletKitContext } from '@/platform/wallet/wallet-kit-hooks';
import { createWalletProvider } from '@/platform/wallet/wallet-kit-provider';
import { appKit } from '@/services/wallet/wallet-kit';
import { useReauth } from './use-reauth';

vi.mock('@/platform/wallet/wallet-kit-provider', { spy: true });

test('a wallet connection that could not start is started anew at the next attempt', async () => {
  const { result } = await renderHook(useReauth, {
    wrapper: ({ children }) => <WalletKitContext value={appKit}>{children}</WalletKitContext>,
  });
  const identity = { method: 'wallet', owner: '', walletId: 'metamask' } as const;
  vi.mocked(createWalletProvider).mockRejectedValueOnce(new Error('storage is busy'));
  await expect(result.current.acquire(identity)).rejects.toThrow('storage is busy');

  const credential = result.current.acquire(identity);
  await page.getByRole('button', { name: 'Connect' }).click();
  expect(await credential).toMatchObject({ kind: 'wallet', address: /^0x/ });
});
