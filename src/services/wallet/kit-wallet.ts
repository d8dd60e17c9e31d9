import { bytesToHex } from '@noble/hashes/utils.js';
import { t } from '@/i18n/i18n';
import { withSystemUI } from '@/services/app-lock/system-ui';
import type { SignChallenge } from '@/services/identity/backup/threshold-client';
import { walletHexToBytes } from '@/services/store/bytes';
import { foregroundByScheme, sessionEvmChains, walletOpening } from './wallet-connector';
import type { WalletKit, WalletKitSnapshot } from './wallet-kit';
import { askForSignature } from './wallet-signatures';
import { isWalletId, type WalletId } from './wallet-spec';

/** It may lie in another room. */
const SIGN_MS = 120_000;

/** A wallet that agreed to sign for one of its addresses. */
export interface ConnectedWallet {
  address: string;
  /** Numbers of the chains that it approved. */
  evmChains: number[];
  walletId: WalletId | undefined;
  /** Asks the user, every time. `chain` is written "eip155:1". */
  sign(challenge: Uint8Array, chain?: string): ReturnType<SignChallenge>;
}

/** Which of the wallets with an id of their own bears this name. */
export function kitWalletId(name = ''): WalletId | undefined {
  const text = name.toLowerCase();
  const known = (['metamask', 'okx', 'trust'] as const).find((id) => text.includes(id));
  return known ?? (isWalletId(text) ? text : undefined);
}

/** Lets the user choose in the kit's list. Null when the list was closed, which `signal` does too. */
export async function connectKitWallet(
  kit: WalletKit,
  signal: AbortSignal,
): Promise<ConnectedWallet | null> {
  await kit.disconnect().catch(() => {});
  if (signal.aborted) return null;
  void kit.open();
  signal.addEventListener('abort', () => {
    if (kit.getSnapshot().isOpen) kit.close();
  });
  const { account, provider, wallet } = await withSystemUI(() => closedList(kit));
  if (!account.address || !provider) return null;

  const sign = createKitSigner(kit);
  const approved = sessionEvmChains(provider);
  const chainId = Number(account.chainId?.split(':').pop());
  return {
    address: account.address,
    evmChains: approved.length === 0 && chainId > 0 ? [chainId] : approved,
    walletId: kitWalletId(wallet?.name),
    sign: (challenge, chain) => askForSignature(() => sign(challenge, chain)),
  };
}

const closedList = (kit: WalletKit): Promise<WalletKitSnapshot> =>
  new Promise((resolve) => {
    const unsubscribe = kit.subscribe(() => {
      const now = kit.getSnapshot();
      if (now.isOpen) return;
      unsubscribe();
      resolve(now);
    });
  });

/** Signs with the wallet that the kit is connected to, and brings it forward each time. */
function createKitSigner(kit: Pick<WalletKit, 'getSnapshot'>): ConnectedWallet['sign'] {
  return async (challenge, chain) => {
    const { provider, account, wallet } = kit.getSnapshot();
    if (!provider) throw new Error(t('未连接钱包'));
    const params = [`0x${bytesToHex(challenge)}`, account.address];
    const answer = provider.request({ method: 'personal_sign', params }, chain);
    // It may be refused while the wallet is still being opened.
    answer.catch(() => {});
    await foregroundByScheme(wallet?.redirect.native || wallet?.redirect.universal);
    const late = () =>
      new Error(t('{displayName} 签名超时,请重试', { displayName: wallet?.name || t('钱包') }));
    return walletHexToBytes(String(await walletOpening.waitInFront(answer, SIGN_MS, late)));
  };
}
