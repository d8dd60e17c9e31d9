import type { httpGetJson } from '@/services/http/json-client';
import type { PayOption, ScanTransfer } from './payment-match';

/** The timeout is long because the server searches whole blocks of the blockchain. */
const TRANSFERS_TIMEOUT_MS = 90_000;

interface ScanClientPorts {
  readonly baseUrl: string;
  getJson: typeof httpGetJson;
}

export interface TransfersQuery {
  chain: string;
  payer: string;
  windowSeconds?: number | undefined;
}

/**
 * Asks the service that watches the blockchains how the registration fee can be paid, and which
 * payments somebody has made.
 */
export function createScanClient(ports: ScanClientPorts) {
  return {
    getPayOptions: (chain?: string) =>
      ports.getJson(ports.baseUrl, '/v1/pay-options', { query: { chain } }) as Promise<{
        options: PayOption[];
      }>,

    getRecentTransfers: ({ chain, payer, windowSeconds }: TransfersQuery) =>
      ports.getJson(
        ports.baseUrl,
        `/v1/transfers/${encodeURIComponent(chain)}/${encodeURIComponent(payer)}`,
        { query: { window: windowSeconds }, timeoutMs: TRANSFERS_TIMEOUT_MS },
      ) as Promise<{ transfers: ScanTransfer[] }>,
  };
}
