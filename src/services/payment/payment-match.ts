/**
 * A blockchain, address and token with which the registration fee can be paid. The payment server
 * notices such payments.
 */
export interface PayOption {
  chain: string;
  address: string;
  /** The address of the token's contract. */
  token: string;
}

export interface ScanTransfer {
  tx_hash: string;
  log_index: number;
  from: string;
  to: string;
  token: string;
  /** The amount in the token's smallest unit. */
  amount: string;
  confirmations: number;
  /** When the payment was added to the blockchain, as Unix time in seconds. */
  block_time: number;
}

/** How old a payment may be to count as the registration fee. */
export const REGISTRATION_PAYMENT_WINDOW_SECONDS = 1800;

/**
 * The registration fee on each blockchain: 0.1 of a token that is worth one dollar, in the token's
 * smallest unit.
 */
const FEES: Record<string, { token: string; minimum: string }> = {
  eth: { token: '0xdac17f958d2ee523a2206206994597c13d831ec7', minimum: '100000' },
  bsc: { token: '0x55d398326f99059ff775485246999027b3197955', minimum: '100000000000000000' },
  polygon: { token: '0xc2132d05d31c914a87c6611c10748aeb04b58e8f', minimum: '100000' },
  'eth-sepolia': { token: '0x1c7d4b196cb0c7b01d743fbc6116a902379c7238', minimum: '100000' },
  'bsc-testnet': {
    token: '0x64544969ed7ebf5f083679233325356ebe738930',
    minimum: '100000000000000000',
  },
  'polygon-amoy': { token: '0x41e94eb019c0762f9bfcf9fb1e58725bfb0e7582', minimum: '100000' },
};

/**
 * The lowest amount that pays the fee, in the token's smallest unit. Undefined if the fee can't be
 * paid with this token on this blockchain.
 */
export function registrationMinimumRaw(chain: string, token: string | undefined) {
  const name = chain.toLowerCase();
  const fee = Object.hasOwn(FEES, name) ? FEES[name] : undefined;
  return fee && token?.toLowerCase() === fee.token ? fee.minimum : undefined;
}

export const isSameText = (one: string | undefined, other: string | undefined): boolean =>
  !!one && !!other && one.toLowerCase() === other.toLowerCase();

interface PaymentFilter {
  token?: string | undefined;
  amountRaw?: string | undefined;
}

export const matchPayment = (
  transfers: readonly ScanTransfer[],
  to: string,
  { token, amountRaw }: PaymentFilter,
): ScanTransfer | undefined =>
  transfers.find(
    (transfer) =>
      isSameText(transfer.to, to) &&
      (!token || isSameText(transfer.token, token)) &&
      (!amountRaw || transfer.amount === amountRaw),
  );

interface PaymentTerms {
  payer: string;
  to: string;
  token: string;
  minimum: string;
  nowSeconds: number;
}

export interface CumulativePaymentResult {
  totalRaw: string;
  eligibleCount: number;
  /** The first payment. Only set if all payments together reach the registration fee. */
  selected?: ScanTransfer;
}

const NO_PAYMENT: CumulativePaymentResult = { totalRaw: '0', eligibleCount: 0 };

const AMOUNT_LIMIT = 2n ** 256n;

/** Whether the text is a positive whole number in decimal digits. */
export const isAmount = (text: unknown): text is string =>
  typeof text === 'string' && /^\d{1,78}$/.test(text) && BigInt(text) > 0n;

/**
 * Adds up the payments of one wallet. Nothing counts if the payment server lists the same payment
 * with two amounts or times.
 */
export function cumulativePayment(
  transfers: readonly ScanTransfer[],
  terms: PaymentTerms,
): CumulativePaymentResult {
  if (!isAmount(terms.minimum)) return NO_PAYMENT;

  const payments = new Map<string, ScanTransfer>();
  for (const transfer of transfers) {
    if (!isEligible(transfer, terms)) continue;
    const key = `${transfer.tx_hash.toLowerCase()}/${transfer.log_index}`;
    const known = payments.get(key);
    if (!known) payments.set(key, transfer);
    else if (known.amount !== transfer.amount || known.block_time !== transfer.block_time) {
      return NO_PAYMENT;
    }
  }

  const [first] = payments.values();
  const total = [...payments.values()].reduce((sum, { amount }) => sum + BigInt(amount), 0n);
  return {
    totalRaw: String(total),
    eligibleCount: payments.size,
    ...(first && total >= BigInt(terms.minimum) && { selected: first }),
  };
}

/**
 * Whether a transfer counts as a payment of the registration fee. Throws if it lacks sender,
 * receiver or token, because the payment server's reply can't be trusted then.
 */
function isEligible(transfer: ScanTransfer, { payer, to, token, nowSeconds }: PaymentTerms) {
  const { tx_hash, log_index, amount, confirmations, block_time } = transfer;
  const parties = [transfer.from, transfer.to, transfer.token].map((text) => text.toLowerCase());
  return (
    parties.join() === [payer, to, token].join().toLowerCase() &&
    isCount(block_time) &&
    block_time > 0 &&
    block_time >= nowSeconds - REGISTRATION_PAYMENT_WINDOW_SECONDS &&
    block_time <= nowSeconds &&
    isCount(confirmations) &&
    isCount(log_index) &&
    /^0x[0-9a-f]{64}$/i.test(tx_hash) &&
    isAmount(amount) &&
    BigInt(amount) < AMOUNT_LIMIT
  );
}

const isCount = (value: number) => Number.isSafeInteger(value) && value >= 0;
