import { expect, test } from 'vitest';
import LoginWalletScreen from '@/app/login-wallet';
import { openRoute } from './open-route';

test('a wallet that no link connects is connected by the list', async () => {
  await openRoute(LoginWalletScreen, '/login-wallet?wallet=coinbase');
  await expect.poll(() => location.pathname).toBe('/login-walletconnect');
});
