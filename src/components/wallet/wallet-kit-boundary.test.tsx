import { Text } from 'react-native';
import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { createDeferred } from '@/lib/deferred';
import { useAccount, useAppKit, useAppKitState } from '@/platform/wallet/wallet-kit-hooks';
import { askForSignature } from '@/services/wallet/wallet-signatures';
import { WalletKitBoundary, WalletKitPageHost, WalletKitRootHost } from './wallet-kit-boundary';

function Screen() {
  const { open, disconnect } = useAppKit();
  const { isOpen } = useAppKitState();
  const { address } = useAccount();
  return (
    <>
      <Text role="button" onPress={open}>
        open
      </Text>
      <Text role="button" onPress={disconnect}>
        leave
      </Text>
      <Text role="status">{isOpen ? 'choosing' : (address ?? 'nobody')}</Text>
    </>
  );
}

interface Props {
  isOnWalletScreen: boolean;
  /**
   * Whether the wallet screen lies above others, so that it must show the wallet kit's windows
   * itself.
   */
  isAbove?: boolean;
}

const App = ({ isOnWalletScreen, isAbove }: Props) => (
  <SafeAreaInsetsContext value={{ top: 0, bottom: 0, left: 0, right: 0 }}>
    {isOnWalletScreen && (
      <WalletKitBoundary fallback="loading">
        <Screen />
        {isAbove && <WalletKitPageHost />}
      </WalletKitBoundary>
    )}
    <WalletKitRootHost />
  </SafeAreaInsetsContext>
);

test('a screen connects a wallet through the list', async () => {
  const { rerender } = await render(<App isOnWalletScreen={false} />);
  await rerender(<App isOnWalletScreen />);
  const status = page.getByRole('status');
  await expect.element(status).toHaveTextContent('nobody');

  await page.getByRole('button', { name: 'open' }).click();
  await expect.element(page.getByRole('heading', { name: '选择钱包' })).toBeVisible();
  await page.getByRole('button', { name: 'Cancel' }).click();
  await expect.element(status).toHaveTextContent('nobody');

  await page.getByRole('button', { name: 'open' }).click();
  await page.getByRole('button', { name: 'Connect' }).click();
  await expect.element(status).toHaveTextContent(/^0x/);
  await page.getByRole('button', { name: 'leave' }).click();
  await expect.element(status).toHaveTextContent('nobody');
});

test('above other screens there is one list too', async () => {
  await render(<App isOnWalletScreen isAbove />);
  await page.getByRole('button', { name: 'open' }).click();
  await expect.element(page.getByRole('heading', { name: '选择钱包' })).toBeVisible();
});

test('whoever has to sign in a wallet is told to, until it is done', async () => {
  await render(<App isOnWalletScreen />);
  const notice = page.getByText('请在钱包中签名').first();
  const signed = createDeferred<void>();
  const asked = askForSignature(() => signed.promise);
  await expect.element(notice).toBeVisible();
  signed.resolve();
  await asked;
  await expect.element(notice).not.toBeInTheDocument();
});
