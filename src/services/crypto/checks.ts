import { hasCode, messageOf } from '@/lib/errors';
import { CryptoError, type CryptoErrorCode } from './errors';

/** For epochs, generations and other numbers that only count up. */
export function requireNatural(name: string, value: number): void {
  if (!Number.isInteger(value) || value < 0) {
    throw new CryptoError('INVALID_INPUT', `${name} 必须为非负整数，收到 ${value}。`);
  }
}

/**
 * Runs a step whose failure gets a code of its own, with what went wrong behind the message. Only
 * INVALID_INPUT passes through: it tells of the arguments, not of the step.
 */
export function failingAs<T>(code: CryptoErrorCode, message: string, step: () => T): T {
  try {
    return step();
  } catch (error) {
    if (hasCode(error, 'INVALID_INPUT')) throw error;
    throw new CryptoError(code, `${message}${messageOf(error)}`);
  }
}
