import { DATABASE_CLOSED } from '@/platform/database/database.types';
import { hasCode, messageOf } from './errors';
import { pause } from './wait';

const RETRIES_MS = [100, 500];

/**
 * Reads again what can't be read for a moment. Many take a failure for an empty answer, and would then
 * make anew, or remove, what is there.
 */
export async function readPatiently<T>(read: () => Promise<T>): Promise<T> {
  for (const retryMs of RETRIES_MS) {
    try {
      return await read();
    } catch (error) {
      if (isLasting(error)) throw error;
      await pause(retryMs);
    }
  }
  return read();
}

/** Somebody has signed out, or the phone is locked. */
const isLasting = (error: unknown): boolean =>
  hasCode(error, DATABASE_CLOSED) || messageOf(error).includes('User interaction is not allowed');
