import { bytesToHex } from '@noble/hashes/utils.js';
import type { EthereumProvider } from '@/platform/wallet-kit-provider';
import type { SignChallenge } from '@/services/identity/threshold-client';
import { hexToBytes } from '@/services/store/bytes';
import { foregroundByScheme } from './wallet-connector';
import type { WalletKitSnapshot } from './wallet-kit';
import { isWalletId, type WalletId } from './wallet-spec';

/** Which wallet of ours the name belongs to that a connected wallet gives itself. */
export function kitWalletId(name = ''): WalletId | undefined {
  const text = name.toLowerCase();
  const known = (['metamask', 'okx', 'trust'] as const).find((id) => text.includes(id));
  return known ?? (isWalletId(text) ? text : undefined);
}

interface KitWallet {
  provider: EthereumProvider;
  address: string;
  /** As the kit knows it when the signature is asked for. */
  wallet(): WalletKitSnapshot['wallet'];
  chain?(): string | undefined;
}

/** Signs with a wallet from the kit's list, which is brought forward each time. */
export function createKitSigner({ provider, address, wallet, chain }: KitWallet): SignChallenge {
  return async (challenge) => {
    const params = [`0x${bytesToHex(challenge)}`, address];
    const answer = provider.request({ method: 'personal_sign', params }, chain?.());
    // It may be refused while the wallet is still being opened.
    answer.catch(() => {});
    const { native, universal } = wallet()?.redirect ?? {};
    await foregroundByScheme(native || universal);
    return hexToBytes(String(await answer));
  };
}
