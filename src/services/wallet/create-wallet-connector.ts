import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import type { Translator } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type {
  EthereumProvider,
  WalletProvider,
  WalletSession,
} from '@/platform/wallet/wallet-kit-provider';
import { signRouteChain } from './create-wallet-networks';
import type { createWalletOpening } from './wallet-opening';
import type { WalletSpec } from './wallet-spec';

const DISCONNECT_MS = 8000;
const CONNECT_MS = 60_000;
const SIGN_MS = 60_000;

const EVENTS = ['chainChanged', 'accountsChanged'];

export interface WalletConnection {
  provider: EthereumProvider;
  address: string;
  /** The ids of the chains that the wallet has approved. */
  evmChains: number[];
}

export interface WalletSessionPeek {
  provider: WalletProvider;
  address: string;
  /** The wallet's own name, in lower case. */
  peerName: string;
}

export interface TypedData {
  domain: Record<string, unknown>;
  primaryType: string;
  message: Record<string, unknown>;
  types: Record<string, { name: string; type: string }[]>;
}

interface WalletConnectorPorts {
  createProvider(): Promise<WalletProvider>;
  opening: ReturnType<typeof createWalletOpening>;
  openUrl(url: string): Promise<void>;
  translate: Translator;
  payableChains: readonly string[];
}

/** Connects to wallets on this phone and requests signatures from them. */
export function createWalletConnector(ports: WalletConnectorPorts) {
  const { opening, translate } = ports;
  /** All callers share this provider until `reset`. */
  let provider: Promise<WalletProvider> | undefined;
  /**
   * Counts the attempts to connect. If the user goes back and tries again, the earlier attempt may
   * still end much later and must then change nothing.
   */
  let attempts = 0;
  /**
   * Set when the wallet didn't answer. It may have deleted the connection without telling this app.
   */
  let mayBeForgotten = false;

  function obtainProvider(): Promise<WalletProvider> {
    if (provider) return provider;
    const making = ports.createProvider();
    provider = making;
    // If the provider can't be created, the next caller tries it again.
    making.catch(() => {
      if (provider === making) provider = undefined;
    });
    return making;
  }

  async function endSession(making = provider): Promise<void> {
    const ended = Promise.resolve(making).then((made) => made?.session && made.disconnect());
    await limitTime(ended, DISCONNECT_MS, () => new Error('disconnect 超时'));
  }

  async function reset(): Promise<void> {
    const old = provider;
    provider = undefined;
    // The old session is no longer needed, so a failure to end it doesn't matter.
    if (old) await endSession(old).catch(() => {});
  }

  /** Asks the wallet for a connection. The user approves it in the wallet app. */
  async function pair(
    made: WalletProvider,
    spec: WalletSpec,
    isLatest: () => boolean,
  ): Promise<void> {
    const stopListening = made.onPairingUri((uri) => {
      if (isLatest()) opening.openWallet(spec, uri).catch(() => {});
    });
    const approval = made.connect({
      required: {
        chains: ['eip155:1'],
        methods: ['eth_signTypedData_v4', 'personal_sign', 'eth_sendTransaction'],
        events: EVENTS,
      },
      optional: {
        chains: [...ports.payableChains],
        methods: ['personal_sign', 'eth_sendTransaction'],
        events: EVENTS,
      },
    });
    try {
      await opening.waitInFront(approval, CONNECT_MS, () =>
        problem(spec, '{displayName} 连接超时,请重试(确认已在钱包中批准连接)'),
      );
    } catch (error) {
      if (isLatest()) await reset();
      throw error;
    } finally {
      stopListening();
    }
  }

  const problem = ({ displayName }: WalletSpec, text: string) =>
    new Error(translate(text, { displayName }));

  async function foreground(spec: WalletSpec): Promise<void> {
    if (await opening.waitForActive()) await opening.openWallet(spec).catch(() => {});
  }

  const signatureFrom = (spec: WalletSpec, answer: Promise<unknown>): Promise<string> =>
    opening.waitInFront(answer as Promise<string>, SIGN_MS, () => {
      mayBeForgotten = true;
      return problem(spec, '{displayName} 签名超时,请重试');
    });

  async function personalSignBytes(
    spec: WalletSpec,
    signer: EthereumProvider,
    address: string,
    bytes: Uint8Array,
    chain = signRouteChain(sessionEvmChains(signer)),
  ): Promise<string> {
    const params = [`0x${bytesToHex(bytes)}`, address];
    const answer = signer.request({ method: 'personal_sign', params }, chain);
    // The wallet may refuse before anybody awaits the answer, which must not count as unhandled.
    answer.catch(() => {});
    await foreground(spec);
    return signatureFrom(spec, answer);
  }

  return {
    isInstalled: opening.isInstalled,

    async peekWalletSession(): Promise<WalletSessionPeek | null> {
      const made = await obtainProvider();
      const address = addrFromSession(made.session);
      return address ? { provider: made, address, peerName: peerNameOf(made) } : null;
    },

    /**
     * Reuses an existing connection to the same wallet, unless `fresh` is set or the wallet has let
     * a signature request time out.
     */
    async connect(
      spec: WalletSpec,
      { fresh = false }: { fresh?: boolean } = {},
    ): Promise<WalletConnection> {
      attempts += 1;
      const own = attempts;
      const made = await obtainProvider();
      const known = addrFromSession(made.session);
      if (known && !fresh && !mayBeForgotten && peerNameOf(made).includes(spec.id)) {
        return { provider: made, address: known, evmChains: sessionEvmChains(made) };
      }
      await endSession().catch(logFailure('[wallet] 断开旧会话失败:'));

      await pair(made, spec, () => own === attempts);
      mayBeForgotten = false;
      const evmChains = sessionEvmChains(made);
      made.setDefaultChain(signRouteChain(evmChains));
      const address = addrFromSession(made.session);
      if (!address) throw problem(spec, '{displayName} 未返回账户');
      return { provider: made, address, evmChains };
    },

    foreground,

    /** Opens a wallet on this phone that is connected through `wallet-kit`. */
    async foregroundByScheme(link: string | undefined): Promise<void> {
      if (link && (await opening.waitForActive())) await ports.openUrl(link).catch(() => {});
    },

    personalSignBytes,

    personalSign: (
      spec: WalletSpec,
      signer: EthereumProvider,
      address: string,
      text: string,
    ): Promise<string> => personalSignBytes(spec, signer, address, utf8ToBytes(text)),

    async signTypedData(
      spec: WalletSpec,
      signer: EthereumProvider,
      address: string,
      { domain, primaryType, message, types }: TypedData,
    ): Promise<string> {
      const text = JSON.stringify({
        domain,
        primaryType,
        message,
        types: { EIP712Domain: DOMAIN_FIELDS, ...types },
      });
      await foreground(spec);
      const method = 'eth_signTypedData_v4';
      return signatureFrom(spec, signer.request({ method, params: [address, text] }, 'eip155:1'));
    },

    async disconnect(): Promise<void> {
      await endSession().catch(() => {});
    },

    /** Ends the connection. The next use creates a new provider. */
    reset,
  };
}

const DOMAIN_FIELDS = [
  { name: 'name', type: 'string' },
  { name: 'version', type: 'string' },
  { name: 'chainId', type: 'uint256' },
  { name: 'verifyingContract', type: 'address' },
];

const peerNameOf = ({ session }: WalletProvider) => session?.peerName.toLowerCase() ?? '';

export const addrFromSession = (session: WalletSession | null): string | undefined =>
  session?.accounts[0]?.split(':')[2];

/** Returns the chain ids in the wallet's order. Empty if there is no session. */
export function sessionEvmChains(provider: EthereumProvider | null | undefined): number[] {
  const session = (provider as Partial<WalletProvider> | null | undefined)?.session;
  const chains = session?.chains ?? session?.accounts ?? [];
  const ids = chains.map((chain) => Number(chain.split(':')[1]));
  return [...new Set(ids)].filter((id) => Number.isFinite(id) && id > 0);
}
