import { expect, test, vi } from 'vitest';
import LoginWalletScreen from '@/app/login-wallet';
import LoginWalletConnectScreen from '@/app/login-walletconnect';
import { openRoute } from './open-route';

vi.mock('@/services/identity', async (original) => ({
  ...(await original<object>()),
  recoverWalletSession: async () => null,
}));

test('a wallet that no link connects is connected by the list', async () => {
  await openRoute(LoginWalletScreen, '/login-wallet?wallet=coinbase');
  await expect.poll(() => location.pathname).toBe('/login-walletconnect');
});

test('whoever connected by the list makes an identity by the list, whatever the wallet is', async () => {
  const screen = await openRoute(LoginWalletConnectScreen, '/login-walletconnect');
  await screen.getByRole('button', { name: 'Connect', exact: true }).click();
  await expect.poll(() => location.pathname).toBe('/account-status');
  expect(new URLSearchParams(location.search).get('wallet')).toBe('walletconnect');
});
