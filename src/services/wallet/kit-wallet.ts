import { bytesToHex } from '@noble/hashes/utils.js';
import { t } from '@/i18n/i18n';
import { withSystemUI } from '@/services/app-lock/system-ui';
import type { SignChallenge } from '@/services/identity/backup/threshold-client';
import { walletHexToBytes } from '@/services/store/bytes';
import { foregroundByScheme, sessionEvmChains, walletOpening } from './wallet-connector';
import type { WalletKit, WalletKitSnapshot } from './wallet-kit';
import { askForSignature } from './wallet-signatures';
import { isWalletId, type WalletId } from './wallet-spec';

/** Time limit for a signature. The user may first have to fetch the phone with the wallet. */
const SIGN_MS = 120_000;

/** A connected wallet that has agreed to sign for one of its addresses. */
export interface ConnectedWallet {
  address: string;
  /** The ids of the blockchains that the wallet lets this app use. */
  evmChains: number[];
  walletId: WalletId | undefined;
  /** The wallet asks the user for each signature. `chain` has the form "eip155:1". */
  sign(challenge: Uint8Array, chain?: string): ReturnType<SignChallenge>;
}

/** Returns the id of a wallet that is recognised by its name. Undefined for other wallets. */
export function kitWalletId(name = ''): WalletId | undefined {
  const text = name.toLowerCase();
  const known = (['metamask', 'okx', 'trust'] as const).find((id) => text.includes(id));
  return known ?? (isWalletId(text) ? text : undefined);
}

/**
 * Lets the user choose a wallet from the list. Null if the user or `signal` closed the list, or if
 * the user refused in the wallet.
 */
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

/** Signs with the wallet that is connected at that moment, and opens it for each signature. */
function createKitSigner(kit: WalletKit): ConnectedWallet['sign'] {
  return async (challenge, chain) => {
    const { provider, account, wallet } = kit.getSnapshot();
    if (!provider) throw new Error(t('未连接钱包'));
    const params = [`0x${bytesToHex(challenge)}`, account.address];
    const answer = provider.request({ method: 'personal_sign', params }, chain);
    // The wallet may refuse before anybody awaits the answer, which must not count as unhandled.
    answer.catch(() => {});
    if (kit.isOnThisPhone()) {
      await foregroundByScheme(wallet?.redirect.native || wallet?.redirect.universal);
    }
    const late = () =>
      new Error(t('{displayName} 签名超时,请重试', { displayName: wallet?.name || t('钱包') }));
    return walletHexToBytes(String(await walletOpening.waitInFront(answer, SIGN_MS, late)));
  };
}
