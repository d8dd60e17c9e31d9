import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import { createSnapshot } from '@/lib/snapshot';
import type {
  EthereumProvider,
  WalletProvider,
  WalletSession,
} from '@/platform/wallet/wallet-kit-provider';
import { addrFromSession, sessionEvmChains } from './create-wallet-connector';
import type { createWalletOpening } from './wallet-opening';
import type { WalletApp } from './wallet-spec';

/**
 * Time limit for preparing the connection to a wallet. Without a network, the wallet library would
 * wait forever.
 */
const START_MS = 20_000;
const DISCONNECT_MS = 8000;

const NAMESPACE = {
  methods: ['personal_sign', 'eth_signTypedData_v4', 'eth_sendTransaction'],
  events: ['chainChanged', 'accountsChanged'],
};

export interface WalletKitSnapshot {
  /** Whether the list of wallets is visible. */
  isOpen: boolean;
  /** The wallets that the app can open on this phone. */
  wallets: readonly WalletApp[];
  /** The address with which a wallet connects. Other phones scan it as a code. */
  pairingUri: string | null;
  hasFailed: boolean;

  account: { address?: string; isConnected: boolean; chainId?: string };
  provider: EthereumProvider | undefined;
  wallet: { name: string; redirect: NonNullable<WalletSession['redirect']> } | undefined;
}

interface WalletKitPorts {
  createProvider(): Promise<WalletProvider>;
  /** The chains that the wallet is asked to approve, such as "eip155:1". */
  chains: readonly string[];
  wallets: readonly WalletApp[];
  opening: Pick<ReturnType<typeof createWalletOpening>, 'isInstalled' | 'openWallet'>;
  markBootStep(name: string): void;
}

export type WalletKit = ReturnType<typeof createMobileAppKit>;

const DISCONNECTED = { account: { isConnected: false }, provider: undefined, wallet: undefined };
const CLOSED = { isOpen: false, pairingUri: null, hasFailed: false };

/** Connects a wallet of the user's choice: on this phone by a link, on another phone by a code. */
export function createMobileAppKit(ports: WalletKitPorts) {
  const { opening, chains } = ports;
  ports.markBootStep('appkitDeps');

  const state = createSnapshot<WalletKitSnapshot>({ ...CLOSED, ...DISCONNECTED, wallets: [] });
  const change = (part: Partial<WalletKitSnapshot>) => state.set({ ...state.get(), ...part });

  let provider: Promise<WalletProvider> | undefined;
  /**
   * Increases when the user starts or cancels connecting a wallet, so that earlier attempts know
   * they are outdated.
   */
  let attempt = 0;
  let chosen: WalletApp | undefined;

  async function makeProvider(): Promise<WalletProvider> {
    const made = await ports.createProvider();
    made.onSessionEnd(() => change(DISCONNECTED));
    return made;
  }

  function obtainProvider(): Promise<WalletProvider> {
    provider ??= makeProvider().catch((error) => {
      provider = undefined;
      throw error;
    });
    return provider;
  }

  async function findWallets(): Promise<void> {
    const installed = await Promise.all(ports.wallets.map(opening.isInstalled));
    change({ wallets: ports.wallets.filter((_, place) => installed[place]) });
  }

  async function pair(isCurrent: () => boolean): Promise<void> {
    const made = await obtainProvider();
    // Ends any earlier connection, which would otherwise stay open in the wallet.
    await limitTime(made.disconnect(), START_MS, () => new Error('disconnect 超时'));
    let stopListening = () => {};
    const hasUri = new Promise<void>((resolve) => {
      stopListening = made.onPairingUri((pairingUri) => {
        if (isCurrent()) change({ pairingUri });
        resolve();
      });
    });
    const [first = 'eip155:1'] = chains;
    try {
      const approval = made.connect({
        required: { ...NAMESPACE, chains: [first] },
        optional: { ...NAMESPACE, chains: [...chains] },
      });
      await limitTime(
        Promise.race([hasUri, approval]),
        START_MS,
        () => new Error('no pairing URI'),
      );
      await approval;
    } finally {
      stopListening();
    }
    if (!isCurrent()) return made.disconnect();
    // The list of wallets closes in the same change that adds the connection, because a closed list
    // without a connection means that the user cancelled.
    change({ ...CLOSED, ...connectionOf(made, chosen) });
  }

  function close(): void {
    attempt += 1;
    change(CLOSED);
  }

  const kit = {
    getSnapshot: state.get,
    subscribe: state.subscribe,

    async open(): Promise<void> {
      const { isOpen, hasFailed } = state.get();
      if (isOpen && !hasFailed) return;

      attempt += 1;
      const own = attempt;
      const isCurrent = () => attempt === own;
      chosen = undefined;
      change({ ...CLOSED, isOpen: true });
      findWallets().catch(logFailure('[wallet-kit] 检测本机钱包失败:'));
      pair(isCurrent).catch((error) => {
        const isRefusal = error?.code === 4001;
        if (!isRefusal) logFailure('[wallet-kit] 连接钱包失败:')(error);
        if (!isCurrent()) return;
        if (isRefusal) close();
        else change({ hasFailed: true });
      });
    },

    close,

    /** Opens the chosen wallet on this phone, where the user approves the connection. */
    async choose(wallet: WalletApp): Promise<void> {
      const { pairingUri } = state.get();
      if (!pairingUri) return;
      chosen = wallet;
      await opening.openWallet(wallet, pairingUri).catch(logFailure('[wallet-kit] 打开钱包失败:'));
    },

    /** Whether the wallet was opened on this phone. Otherwise another phone scanned the code. */
    isOnThisPhone: (): boolean => chosen !== undefined,

    async disconnect(): Promise<void> {
      change(DISCONNECTED);
      const ended = Promise.resolve(provider).then((made) => made?.disconnect());
      await limitTime(ended, DISCONNECT_MS, () => new Error('disconnect 超时'));
    },
  };
  ports.markBootStep('appkit');
  return kit;
}

function connectionOf(provider: WalletProvider, chosen: WalletApp | undefined) {
  const { session } = provider;
  const [chainId] = sessionEvmChains(provider);
  return {
    provider,
    account: {
      address: addrFromSession(session),
      isConnected: true,
      ...(chainId && { chainId: `eip155:${chainId}` }),
    },
    wallet: {
      name: session?.peerName ?? '',
      redirect: { native: chosen?.schemes[0], ...session?.redirect },
    },
  } satisfies Partial<WalletKitSnapshot>;
}
