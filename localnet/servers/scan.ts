/**
 * Plays the service that finds payments of the registration fee. It claims that every address has
 * just paid.
 */

import { randomBytes } from 'node:crypto';
import type { scan as endpoints } from '../contract/sign-in.ts';
import type { Handlers } from '../http.ts';
import { Refusal } from '../refusal.ts';
import type { State } from '../state.ts';

const RECEIVER = '0x00000000000000000000000000000000000000fe';

/**
 * The token that each test network accepts, and the fee for a new identity in the token's smallest
 * units.
 */
const CHAINS = [
  {
    chain: 'eth-sepolia',
    token: '0x1c7d4b196cb0c7b01d743fbc6116a902379c7238',
    fee: '100000',
  },
  {
    chain: 'bsc-testnet',
    token: '0x64544969ed7ebf5f083679233325356ebe738930',
    fee: '100000000000000000',
  },
  {
    chain: 'polygon-amoy',
    token: '0x41e94eb019c0762f9bfcf9fb1e58725bfb0e7582',
    fee: '100000',
  },
];

export function scanServer({ payments }: State, now: () => number): Handlers<typeof endpoints> {
  const payFee = (chain: string, payer: string) => {
    const paid = CHAINS.find((each) => each.chain === chain);
    if (!paid) throw new Refusal(400, 'ERR_UNKNOWN_CHAIN', `no fee is paid on ${chain}`);
    const hash = randomBytes(32).toString('hex');
    payments.set([chain, payer, hash], {
      transfer: {
        tx_hash: `0x${hash}`,
        log_index: 0,
        from: payer,
        to: RECEIVER,
        token: paid.token,
        amount: paid.fee,
        confirmations: 1,
        block_time: Math.floor(now() / 1000),
      },
    });
  };

  return {
    '/v1/pay-options': ({ chain }) => ({
      options: CHAINS.filter((each) => !chain || each.chain === chain).map((each) => ({
        chain: each.chain,
        address: RECEIVER,
        token: each.token,
      })),
    }),
    '/v1/transfers/:chain/:payer': ({ chain, payer, window = '1800' }) => {
      const since = now() / 1000 - Number(window);
      const recent = () =>
        payments
          .list(chain, payer.toLowerCase())
          .filter(({ transfer }) => transfer.block_time > since);
      if (recent().every(({ usedFor }) => usedFor)) payFee(chain, payer.toLowerCase());
      return { transfers: recent().map(({ transfer }) => transfer) };
    },
  };
}

/** Uses a payment for the registration of one identity. It can't be used for another one. */
export function usePayment(
  { payments }: State,
  did: string,
  { chain, payer, txHash }: { chain: string; payer: string; txHash: string },
): void {
  const key = [chain, payer.toLowerCase(), Buffer.from(txHash, 'base64').toString('hex')];
  const payment = payments.get(...key);
  if (!payment) throw new Refusal(402, 'ERR_PAYMENT_NOT_CONFIRMED', 'there is no such payment');
  if ((payment.usedFor ?? did) !== did) {
    throw new Refusal(409, 'ERR_PAYMENT_REPLAYED', 'it paid for another identity already');
  }
  payments.set(key, { ...payment, usedFor: did });
}
