import type { Did } from '@/lib/did';
import { hasCode } from '@/lib/errors';
import { nowMonotonic } from '@/lib/monotonic-clock';
import { pause } from '@/lib/wait';
import { paymentError } from '@/services/http/payment-trace';
import type * as Store from '@/services/store/account-calls';
import type { RegisterBody } from './register-body';
import { type PaymentFlow, traceOf } from './registration-trace';

/**
 * The payment server finds a payment before the store accepts it as confirmed. Until then, the
 * registration is repeated, for this long at most.
 */
const CONFIRMED_WITHIN_MS = 180_000;
const ASK_AGAIN_MS = 10_000;

/**
 * Registers the identity. After an error, it still counts as registered if the store has this
 * account key: the first request may have succeeded without an answer, and its repetition fails
 * because the payment was already used.
 */
export async function registerDIDIdempotent(
  {
    storeRegisterDID,
    storeGetAccountIK,
  }: Pick<typeof Store, 'storeRegisterDID' | 'storeGetAccountIK'>,
  did: Did,
  body: RegisterBody,
  accountIkPub: string,
  expectRecoverable: () => Promise<void>,
  flow?: PaymentFlow,
): Promise<void> {
  const trace = traceOf(flow);
  const registerOncePaid = async (
    endsAt = nowMonotonic() + CONFIRMED_WITHIN_MS,
  ): ReturnType<typeof storeRegisterDID> => {
    try {
      return await storeRegisterDID(did, body, flow);
    } catch (error) {
      if (!hasCode(error, 'ERR_PAYMENT_NOT_CONFIRMED') || nowMonotonic() >= endsAt) throw error;
      trace('register.unconfirmed', { did, leftMs: endsAt - nowMonotonic() });
      await pause(ASK_AGAIN_MS);
      // The user may have begun anew meanwhile. The fee must then be left for that attempt, because
      // its backup has replaced the one of this identity.
      await expectRecoverable();
      return registerOncePaid(endsAt);
    }
  };
  try {
    const { registeredAt } = await registerOncePaid();
    trace('register.accepted', { did, via: 'register-response', registeredAt });
  } catch (error) {
    if (hasCode(error, 'ERR_PAYMENT_NOT_CONFIRMED')) {
      trace('register.rejected', paymentError(error));
      throw error;
    }
    trace('register.recheck', { did, phase: 'start', ...paymentError(error) });
    const account = await storeGetAccountIK(did, flow).catch((unanswered) => {
      trace('register.recheck', { did, phase: 'error', ...paymentError(unanswered) });
    });
    const valid = account?.valid === true;
    const ikMatch = account?.accountIkPub === accountIkPub;
    trace('register.recheck', { did, phase: 'result', found: Boolean(account), valid, ikMatch });
    if (!valid || !ikMatch) throw error;
    trace('register.accepted', { did, via: 'account-ik-recheck' });
  }
}
