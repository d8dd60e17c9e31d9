import type { Translator } from '@/i18n/i18n';

const PAY_NETWORKS = ['ETH', 'BSC', 'Polygon'] as const;

/** The blockchain on which a wallet identity was created and its fee was paid. */
export type WalletCreationChain = (typeof PAY_NETWORKS)[number];

export interface WalletNetwork {
  chainId: number;
  payNet: WalletCreationChain;
  /** The blockchain's name at the service that finds payments. */
  scan: string;
  label: string;
}

export interface NetworkInfo {
  supported: boolean;
  label: string;
  payNet: WalletCreationChain | null;
  chainId: number | null;
}

export interface SessionNetwork {
  payNet: WalletCreationChain;
  label: string;
  family: 'evm';
  address: string;
  chainId: number;
}

/** The supported blockchains for each environment, the preferred ones first. */
const NETWORKS: Record<string, readonly WalletNetwork[]> = {
  mainnet: [
    { chainId: 1, payNet: 'ETH', scan: 'eth', label: 'Ethereum' },
    { chainId: 56, payNet: 'BSC', scan: 'bsc', label: 'BNB Chain' },
    { chainId: 137, payNet: 'Polygon', scan: 'polygon', label: 'Polygon' },
  ],
  testnet: [
    { chainId: 11155111, payNet: 'ETH', scan: 'eth-sepolia', label: 'Ethereum' },
    { chainId: 97, payNet: 'BSC', scan: 'bsc-testnet', label: 'BNB Chain' },
    { chainId: 80002, payNet: 'Polygon', scan: 'polygon-amoy', label: 'Polygon' },
  ],
};

/**
 * Names of chains that a wallet may have approved although `NETWORKS` doesn't list them for this
 * environment.
 */
const OTHER_CHAINS: Record<number, string> = {
  1: 'Ethereum',
  10: 'Optimism',
  56: 'BNB Chain',
  137: 'Polygon',
  196: 'X Layer',
  8453: 'Base',
  42161: 'Arbitrum One',
  43114: 'Avalanche',
  59144: 'Linea',
  80002: 'Polygon Amoy',
  84532: 'Base Sepolia',
  421614: 'Arbitrum Sepolia',
};

interface WalletNetworksPorts {
  networkEnv: string;
  translate: Translator;
}

/**
 * Translates between the different names of a blockchain. Pass a wallet's chain ids in its own
 * order, because `resolveNetwork` may choose the first.
 */
export function createWalletNetworks({ networkEnv, translate }: WalletNetworksPorts) {
  const networks = NETWORKS[networkEnv] ?? NETWORKS.testnet ?? [];

  const approvedBy = (chainIds: readonly number[] = []) =>
    networks.filter(({ chainId }) => chainIds.includes(chainId));

  function detectNetwork(chainId?: number | null): NetworkInfo {
    if (chainId === undefined || chainId === null) {
      return { supported: false, label: translate('未知网络'), payNet: null, chainId: null };
    }
    const known = networks.find((network) => network.chainId === chainId);
    return known
      ? { supported: true, label: known.label, payNet: known.payNet, chainId }
      : {
          supported: false,
          label: OTHER_CHAINS[chainId] ?? `Chain ${chainId}`,
          payNet: null,
          chainId,
        };
  }

  return {
    SUPPORTED_EVM_CHAINS: Object.fromEntries(
      networks.map(({ chainId, payNet, label }) => [chainId, { payNet, label }]),
    ) as Readonly<Record<number, Pick<WalletNetwork, 'payNet' | 'label'>>>,
    CHAIN_PREFERENCE: networks.map(({ chainId }) => chainId),
    PAYABLE_EVM_CAIP2: networks.map(({ chainId }) => `eip155:${chainId}`),

    scanChainId: (payNet: string): string =>
      networks.find((network) => network.payNet === payNet)?.scan ?? '',

    detectNetwork,

    /**
     * Chooses the chain that the log names for a wallet: if possible, one on which the registration
     * fee can be paid. Of the others, Ethereum's main chain is the last choice.
     */
    resolveNetwork(chainIds: readonly number[] = []): NetworkInfo {
      const [payable] = approvedBy(chainIds);
      return detectNetwork(payable?.chainId ?? chainIds.find((id) => id !== 1) ?? chainIds[0]);
    },

    /** The blockchains on which the connected wallet can pay the registration fee. */
    listSessionNetworks: (
      chainIds: readonly number[],
      { evmAddress }: { evmAddress?: string | null },
    ): SessionNetwork[] =>
      evmAddress
        ? approvedBy(chainIds).map(({ chainId, payNet, label }) => ({
            payNet,
            label,
            family: 'evm',
            address: evmAddress,
            chainId,
          }))
        : [],
  };
}

export const isWalletCreationChain = (value: unknown): value is WalletCreationChain =>
  (PAY_NETWORKS as readonly unknown[]).includes(value);

export const walletCreationChain = (value: unknown): WalletCreationChain | undefined =>
  isWalletCreationChain(value) ? value : undefined;

/**
 * The chain through which the wallet is asked for signatures: the first one that it has approved,
 * or Ethereum's main chain if none is known.
 */
export function signRouteChain([first]: readonly number[] = []): string {
  return `eip155:${first !== undefined && Number.isFinite(first) && first > 0 ? first : 1}`;
}
