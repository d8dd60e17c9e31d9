import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createKeyedQueue } from '@/lib/keyed-queue';
import {
  isWalletCreationChain,
  type WalletCreationChain,
  walletCreationChain,
} from '@/services/wallet/create-wallet-networks';
import type * as settings from './account-settings';
import type { SettingsBlob } from './account-settings';

interface WalletIdentityPorts extends Pick<typeof settings, 'updateAccountSettings'> {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
}

const SETTINGS_VERSION = 1;

/** Remembers on which blockchain a wallet's identity was created, and tells its other devices. */
export function createWalletIdentity(ports: WalletIdentityPorts) {
  const inTurn = createKeyedQueue();
  const clears = new Map<string, number>();

  async function rememberWalletCreationChain(did: Did, chain: unknown): Promise<void> {
    if (!isWalletCreationChain(chain)) throw new Error('Invalid wallet creation chain');
    const key = keyOf(did);
    await inTurn(key, () => ports.kvSet(key, { creationChain: chain }));
  }

  async function loadWalletCreationChain(did: Did): Promise<WalletCreationChain | undefined> {
    const key = keyOf(did);
    return chainOf(await inTurn(key, () => ports.kvGet(key)));
  }

  /**
   * Shares the name of the blockchain on which the wallet identity was created, through the
   * settings that its devices share. If these already contain a name, it replaces the one on this
   * device.
   */
  async function syncWalletCreationChain(
    did: Did,
    known: WalletCreationChain | undefined,
    onChain: (chain: WalletCreationChain) => void,
    isActive: () => boolean,
  ): Promise<void> {
    const key = keyOf(did);
    const cleared = clears.get(key);
    const isCurrent = () => isActive() && clears.get(key) === cleared;

    async function establish(chain: WalletCreationChain | undefined): Promise<void> {
      if (!chain || !isCurrent()) return;
      await rememberWalletCreationChain(did, chain);
      if (isCurrent()) onChain(chain);
    }

    let local = walletCreationChain(known);
    try {
      local = (await loadWalletCreationChain(did)) ?? local;
      await establish(local);
    } catch (error) {
      logFailure('[wallet-identity] local chain unavailable', { did })(error);
    }
    if (!isCurrent()) return;

    let shared: WalletCreationChain | undefined;
    await ports.updateAccountSettings(
      did,
      ({ blob, canEncrypt }) => {
        shared = sharedChain(blob);
        if (shared || !local) return undefined;
        if (!canEncrypt) throw new Error('Wallet identity encryption key not ready');
        shared = local;
        const walletIdentity = { version: SETTINGS_VERSION, creationChain: local };
        return { blob: { ...blob, walletIdentity } };
      },
      isCurrent,
    );
    await establish(shared);
  }

  return {
    rememberWalletCreationChain,
    loadWalletCreationChain,
    syncWalletCreationChain,

    async clearWalletIdentity(did: Did): Promise<void> {
      const key = keyOf(did);
      clears.set(key, (clears.get(key) ?? 0) + 1);
      await inTurn(key, () => ports.kvRemove(key));
    },

    /**
     * Remembers on which blockchain a new identity was created. The other devices are told in the
     * background.
     */
    async recordWalletCreationChain(did: Did, chain: WalletCreationChain): Promise<void> {
      await rememberWalletCreationChain(did, chain);
      syncWalletCreationChain(
        did,
        chain,
        () => {},
        () => true,
      ).catch(logFailure('[wallet-identity] initial upload failed; retained for retry', { did }));
    },
  };
}

const keyOf = (did: Did) => `wallet.identity.v1.${bodyOf(did)}`;

const chainOf = (record: unknown): WalletCreationChain | undefined =>
  walletCreationChain((record as { creationChain?: unknown } | null | undefined)?.creationChain);

/**
 * Reads the name of the blockchain on which the wallet identity was created, from the settings that
 * its devices share. Undefined if they contain none. Throws if this device can't decrypt them, or
 * if the format is unknown, because a newer version of the app may have written it.
 */
function sharedChain(blob: SettingsBlob | null): WalletCreationChain | undefined {
  if (!blob) throw new Error('Wallet identity settings cannot be decrypted');
  const { walletIdentity } = blob;
  if (walletIdentity === undefined) return undefined;

  const chain = chainOf(walletIdentity);
  const { version } = Object(walletIdentity) as { version?: unknown };
  if (version !== SETTINGS_VERSION || !chain) {
    throw new Error('Unsupported wallet identity settings');
  }
  return chain;
}
