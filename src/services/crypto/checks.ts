import { hasCode, messageOf } from '@/lib/errors';
import { CryptoError, type CryptoErrorCode } from './errors';

/**
 * Throws unless the value is a whole number from 0 on, as epochs, generations and other counters
 * must be.
 */
export function requireNatural(name: string, value: number): void {
  if (!Number.isInteger(value) || value < 0) {
    throw new CryptoError('INVALID_INPUT', `${name} 必须为非负整数，收到 ${value}。`);
  }
}

/**
 * Runs a step, and gives any error this code and message. The original message is appended.
 * INVALID_INPUT errors aren't changed, because they are about the arguments, not about the step.
 */
export function failingAs<T>(code: CryptoErrorCode, message: string, step: () => T): T {
  try {
    return step();
  } catch (error) {
    if (hasCode(error, 'INVALID_INPUT')) throw error;
    throw new CryptoError(code, `${message}${messageOf(error)}`);
  }
}
