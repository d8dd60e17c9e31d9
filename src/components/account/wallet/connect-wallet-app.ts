import { showFailure } from '@/components/account/show-failure';
import { t } from '@/i18n/i18n';
import { withSystemUI } from '@/services/app-lock/system-ui';
import { walletHexToBytes } from '@/services/store/bytes';
import type { ConnectedWallet } from '@/services/wallet/kit-wallet';
import { connect, isInstalled, personalSignBytes } from '@/services/wallet/wallet-connector';
import { askForSignature } from '@/services/wallet/wallet-signatures';
import { specFor, type WalletId } from '@/services/wallet/wallet-spec';

/**
 * Opens a wallet app on this phone to connect it. With `fresh: false`, an existing connection is
 * reused. Resolves to null if the wallet isn't installed, after telling the user.
 */
export async function connectWalletApp(
  walletId: WalletId,
  { fresh = true }: { fresh?: boolean } = {},
): Promise<ConnectedWallet | null> {
  const spec = specFor(walletId);
  const { displayName } = spec;
  if (!(await isInstalled(spec))) {
    showFailure(
      t('未检测到 {displayName}', { displayName }),
      t('请先在本机安装 {displayName} 后再试。', { displayName }),
    );
    return null;
  }
  // The user confirms in the wallet app. `withSystemUI` keeps this app from locking meanwhile.
  const { provider, address, evmChains } = await withSystemUI(() => connect(spec, { fresh }));
  return {
    address,
    evmChains,
    walletId,
    sign: (challenge, chain) =>
      askForSignature(async () =>
        walletHexToBytes(await personalSignBytes(spec, provider, address, challenge, chain)),
      ),
  };
}
