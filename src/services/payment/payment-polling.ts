import { hasCode } from '@/lib/errors';
import { pause } from '@/lib/wait';
import { newPaymentFlowId, paymentError, paymentTrace } from '@/services/http/payment-trace';
import { ServiceError } from '@/services/http/service-error';
import {
  cumulativePayment,
  isAmount,
  isSameText,
  matchPayment,
  REGISTRATION_PAYMENT_WINDOW_SECONDS,
  type ScanTransfer,
} from './payment-match';
import type { TransfersQuery } from './scan-client';

const MAX_TRACED = 50;
/** Errors of the payment server after which it is useless to repeat the request. */
const FINAL_CODES = ['ERR_BAD_REQUEST', 'ERR_UNKNOWN_CHAIN'];
/** After the deadline, a failed request is repeated until this many have failed in a row. */
const MAX_FAILURES = 3;

/** Set `cancelled` to stop looking for the payment before the next request. */
export interface PaymentCancelFlag {
  cancelled: boolean;
}

export interface PaymentWaitRequest {
  /** The blockchain, by the name that the payment server uses. */
  chain: string;
  payer: string;
  to: string;
  token?: string;
  /** The exact amount of the expected payment, unless several may add up to `minimumTotalRaw`. */
  amountRaw?: string;
  /** The least amount that the payer's payments must add up to. */
  minimumTotalRaw?: string;
  windowSeconds?: number;
  /** Whether the payment with this hash was already used for a registration. It is ignored then. */
  isUsed?(txHash: string): boolean;
  timeoutMs?: number;
  intervalMs?: number;
  signal?: PaymentCancelFlag;
  /** Marks all log lines about the same payment. */
  diagnosticId?: string;
}

interface PaymentPollingPorts {
  /** Only used for log lines. */
  readonly environment: { appEnv: string; networkEnv: string; scanBaseUrl: string };
  getRecentTransfers(query: TransfersQuery): Promise<{ transfers: ScanTransfer[] }>;
  serverTimeNow(): number;
  /** A clock in milliseconds that doesn't change when the device's time is set. */
  monotonicNow?(): number;
  sleep?(ms: number): Promise<void>;
}

export function createPaymentPolling(ports: PaymentPollingPorts) {
  const {
    getRecentTransfers,
    serverTimeNow,
    monotonicNow = () => performance.now(),
    sleep = pause,
  } = ports;

  /** Resolves to the payment with which the identity can be registered. */
  async function waitForIncomingPayment(request: PaymentWaitRequest): Promise<ScanTransfer> {
    const { minimumTotalRaw, timeoutMs = 180_000, intervalMs = 4000, signal } = request;
    if (minimumTotalRaw !== undefined && !(request.token && isAmount(minimumTotalRaw))) {
      throw new ServiceError('ERR_BAD_REQUEST', 'Invalid registration payment policy');
    }
    const trace = startTrace(request, timeoutMs);
    const deadline = serverTimeNow() + timeoutMs;
    let failures = 0;

    for (let poll = 1; ; poll += 1) {
      // Whether the deadline has passed. This is checked before the request, so that one more
      // follows after the deadline: the phone may have slept, and the payment arrived meanwhile.
      const isLate = serverTimeNow() >= deadline;
      if (signal?.cancelled) {
        trace.end('cancelled');
        throw new ServiceError('ERR_CANCELLED', '已取消');
      }
      try {
        const selected = await look(request, poll, trace);
        failures = 0;
        if (selected) {
          trace.end('selected');
          return selected;
        }
      } catch (error) {
        trace.write('scan.error', { poll, ...paymentError(error), elapsedMs: trace.elapsedMs() });
        if (FINAL_CODES.some((code) => hasCode(error, code))) {
          trace.write('scan.end', { outcome: 'error', ...paymentError(error) });
          throw error;
        }
        failures += 1;
      }
      // Gives up after the deadline, unless the last request for payments failed: switching to the
      // wallet app may have interrupted it, so it is repeated a few times.
      if (isLate && (failures === 0 || failures >= MAX_FAILURES)) {
        trace.end('timeout');
        throw new ServiceError('ERR_TIMEOUT', '未在时限内查到付款到账');
      }
      await sleep(intervalMs);
    }
  }

  async function look(request: PaymentWaitRequest, poll: number, trace: Trace) {
    const { chain, payer, to, token, amountRaw, minimumTotalRaw } = request;
    const windowSeconds = windowOf(request);
    trace.write('scan.request', {
      poll,
      scanBaseUrl: ports.environment.scanBaseUrl,
      chain,
      payer,
      windowSeconds: windowSeconds ?? null,
    });
    const recent = await getRecentTransfers({ chain, payer, windowSeconds });
    const transfers = recent.transfers.filter(({ tx_hash }) => !request.isUsed?.(tx_hash));

    let selected: ScanTransfer | undefined;
    if (minimumTotalRaw && token) {
      const nowSeconds = Math.floor(serverTimeNow() / 1000);
      const terms = { payer, to, token, minimum: minimumTotalRaw, nowSeconds };
      const { totalRaw, eligibleCount, ...found } = cumulativePayment(transfers, terms);
      selected = found.selected;
      const sufficient = selected !== undefined;
      trace.write('scan.total', { poll, totalRaw, minimumTotalRaw, eligibleCount, sufficient });
    } else {
      selected = matchPayment(transfers, to, { token, amountRaw });
    }

    trace.write('scan.poll', {
      poll,
      candidateCount: transfers.length,
      omittedCandidates: Math.max(0, transfers.length - MAX_TRACED),
      selectedIndex: selected ? transfers.indexOf(selected) : -1,
      elapsedMs: trace.elapsedMs(),
    });
    const describe = (transfer: ScanTransfer) => ({
      poll,
      index: transfers.indexOf(transfer),
      ...candidateFields(transfer, request),
    });
    for (const transfer of transfers.slice(0, MAX_TRACED)) {
      trace.write('scan.candidate', describe(transfer));
    }
    if (selected) trace.write('scan.selected', describe(selected));
    return selected;
  }

  function startTrace(request: PaymentWaitRequest, timeoutMs: number) {
    const { chain, payer, to, token, amountRaw, minimumTotalRaw, diagnosticId } = request;
    const flowId = diagnosticId ?? newPaymentFlowId();
    const startedAt = monotonicNow();
    const elapsedMs = () => Math.round(monotonicNow() - startedAt);
    const write = (stage: string, fields: object) => paymentTrace(flowId, stage, fields);
    write('scan.start', {
      ...ports.environment,
      chain,
      payer,
      to,
      assetContract: token,
      amountFilterRaw: amountRaw ?? null,
      windowSeconds: windowOf(request) ?? null,
      timeoutMs,
      minimumTotalRaw: minimumTotalRaw ?? null,
      amountGate: policyOf(request),
    });
    return {
      write,
      elapsedMs,
      end: (outcome: string) => write('scan.end', { outcome, elapsedMs: elapsedMs() }),
    };
  }
  type Trace = ReturnType<typeof startTrace>;

  return { waitForIncomingPayment };
}

const windowOf = ({ minimumTotalRaw, windowSeconds }: PaymentWaitRequest) =>
  minimumTotalRaw ? REGISTRATION_PAYMENT_WINDOW_SECONDS : windowSeconds;

function policyOf({ minimumTotalRaw, amountRaw }: PaymentWaitRequest): string {
  if (minimumTotalRaw) return 'cumulative-client-filter-and-store';
  return amountRaw ? 'exact-client-filter-and-store' : 'store-only';
}

const candidateFields = (
  { tx_hash, log_index, from, to, token, amount, confirmations, block_time }: ScanTransfer,
  request: PaymentWaitRequest,
) => ({
  chain: request.chain,
  txHash: tx_hash,
  logIndex: log_index,
  from,
  to,
  assetContract: token,
  amountRaw: amount,
  confirmations,
  blockTime: block_time,
  toMatches: isSameText(to, request.to),
  payerMatches: isSameText(from, request.payer),
  assetMatches: !request.token || isSameText(token, request.token),
  amountFilterMatches: !request.amountRaw || amount === request.amountRaw,
});
