import { useEffect, useEffectEvent } from 'react';
import { showFailure } from '@/components/account/show-failure';
import { t } from '@/i18n/i18n';
import { hasCode, messageOf } from '@/lib/errors';
import { isWalletRefusal } from '@/platform/wallet/wallet-refusal';
import type { ConnectedWallet } from '@/services/wallet/kit-wallet';
import { reset } from '@/services/wallet/wallet-connector';
import {
  listSessionNetworks,
  resolveNetwork,
  type SessionNetwork,
} from '@/services/wallet/wallet-networks';
import { specFor, type WalletId } from '@/services/wallet/wallet-spec';

interface Options {
  walletId: WalletId;
  signal: AbortSignal;
  /**
   * Asks the user to connect a wallet. Resolves to null if they closed the list of wallets, or
   * already know why it failed.
   */
  connect: () => Promise<ConnectedWallet | null>;
  /** `networks` are those on which the wallet can pay. There is at least one. */
  onConnected: (wallet: ConnectedWallet, networks: SessionNetwork[]) => void;
  /**
   * Called if the user declined in the wallet, or if it allows no network on which the fee can be
   * paid.
   */
  onUnrecognized: () => void;
  onLeave: () => void;
}

/** Starts to connect the wallet as soon as the screen is shown. */
export function useRegisterWalletConnection({ signal, ...options }: Options): void {
  const start = useEffectEvent(() => connectOnce({ signal, ...options }));
  useEffect(() => void start(), []);
}

async function connectOnce({ walletId, signal, connect, ...next }: Options): Promise<void> {
  try {
    const wallet = await connect();
    if (signal.aborted) return;
    if (!wallet) return next.onLeave();

    const { address, evmChains } = wallet;
    const networks = listSessionNetworks(evmChains, { evmAddress: address });
    if (networks.length > 0) return next.onConnected(wallet, networks);
    const { label } = resolveNetwork(evmChains);
    console.warn(
      `[register-wallet] 无可识别网络(连接成功但支持链一条都没批):${label} 批准链=${evmChains.join(',') || '(空)'}`,
    );
    next.onUnrecognized();
  } catch (error) {
    // If the user has left, the next screen may already be connecting a wallet, and `reset` would
    // stop that.
    if (signal.aborted) return;
    await reset().catch(() => {});
    if (signal.aborted) return;
    if (isWalletRefusal(error)) {
      console.warn('[register-wallet] 连接被拒(4001,无可识别网络):', messageOf(error));
      return next.onUnrecognized();
    }
    const { displayName } = specFor(walletId);
    const isExplained = messageOf(error) && !hasCode(error, 'ERR_WALLET');
    const cause = isExplained
      ? error
      : t('未能连接 {displayName}（可能已取消授权）。', { displayName });
    showFailure('连接失败', cause);
    next.onLeave();
  }
}
