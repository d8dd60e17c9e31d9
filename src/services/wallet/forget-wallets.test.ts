import { expect, test } from 'vitest';
import { keyValue } from '@/platform/storage/key-value';
import { forgetWallets } from './forget-wallets';
import { connect, peekWalletSession } from './wallet-connector';
import { METAMASK } from './wallet-spec';

test('nothing stays of a connection to a wallet', async () => {
  await connect(METAMASK);
  const session = 'wc@2:client:0.3:connector//session';
  for (const name of [session, 'WALLETCONNECT_DEEPLINK_CHOICE', 'theme']) {
    await keyValue.setItem(name, '{}');
  }
  await forgetWallets();
  expect(await peekWalletSession()).toBeNull();
  expect(await keyValue.keys()).toEqual(['theme']);
});
