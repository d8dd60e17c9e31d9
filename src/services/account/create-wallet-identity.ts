import { didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import {
  isWalletCreationChain,
  type WalletCreationChain,
  walletCreationChain,
} from '@/services/wallet/create-wallet-networks';

export { isWalletCreationChain, type WalletCreationChain };

/** What the account's devices share, sealed. `null` when it can't be read. */
type Settings = Record<string, unknown>;

interface WalletIdentityPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
  updateAccountSettings(
    did: string,
    update: (read: {
      blob: Settings | null;
      canEncrypt: boolean;
    }) => { blob: Settings } | undefined,
    isActive: () => boolean,
  ): Promise<unknown>;
}

const SETTINGS_VERSION = 1;

/** Keeps the chain on which a wallet's identity was created: here, and for its other devices. */
export function createWalletIdentity(ports: WalletIdentityPorts) {
  /** The last write of each identity. */
  const writes = new Map<string, Promise<void>>();
  const clears = new Map<string, number>();

  function write(key: string, task: () => Promise<void>): Promise<void> {
    const written = Promise.resolve(writes.get(key))
      .catch(() => {})
      .then(task);
    writes.set(key, written);
    const end = () => {
      if (writes.get(key) === written) writes.delete(key);
    };
    written.then(end, end);
    return written;
  }

  async function rememberWalletCreationChain(did: string, chain: unknown): Promise<void> {
    if (!isWalletCreationChain(chain)) throw new Error('Invalid wallet creation chain');
    const key = keyOf(did);
    await write(key, () => ports.kvSet(key, { creationChain: chain }));
  }

  async function loadWalletCreationChain(did: string): Promise<WalletCreationChain | undefined> {
    const key = keyOf(did);
    await writes.get(key);
    return chainOf(await ports.kvGet(key));
  }

  /** The shared settings win over what this device knows. */
  async function syncWalletCreationChain(
    did: string,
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

    async clearWalletIdentity(did: string): Promise<void> {
      const key = keyOf(did);
      clears.set(key, (clears.get(key) ?? 0) + 1);
      await writes
        .get(key)
        ?.catch(logFailure('[wallet-identity] pending cache write failed', { did }));
      await write(key, () => ports.kvRemove(key));
    },

    /** For an identity that was just created. The other devices learn of it later. */
    async recordWalletCreationChain(did: string, chain: WalletCreationChain): Promise<void> {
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

const keyOf = (did: string) => `wallet.identity.v1.${didHex(did).toLowerCase()}`;

const chainOf = (record: unknown): WalletCreationChain | undefined =>
  walletCreationChain((record as { creationChain?: unknown } | null | undefined)?.creationChain);

/** Settings that a newer version has written are left alone. */
function sharedChain(blob: Settings | null): WalletCreationChain | undefined {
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
