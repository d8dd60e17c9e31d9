import { CodedError } from '@/lib/errors';

const REFUSED_BY_USER = 4001;
/**
 * The codes of errors that mean a refusal by the user. Those from 5000 on refuse the connection,
 * its blockchains, its methods or its events.
 */
const REFUSALS = [REFUSED_BY_USER, 5000, 5001, 5002, 5003];

export const walletRefusal = (message = 'The user refused.') =>
  Object.assign(new Error(message), { code: REFUSED_BY_USER });

export const isWalletRefusal = (error: unknown): boolean => Object(error).code === REFUSED_BY_USER;

/**
 * Wallets throw values of any kind. This turns them into an error with one code for a refusal and
 * another for everything else.
 */
export function walletError(thrown: unknown): Error {
  const { code, message } = Object(thrown) as { code?: unknown; message?: unknown };
  return REFUSALS.includes(Number(code))
    ? walletRefusal(String(message))
    : new CodedError('ERR_WALLET', String(message));
}
