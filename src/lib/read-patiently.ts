import { DATABASE_CLOSED } from '@/platform/database/database.types';
import { hasCode, messageOf } from './errors';
import { pause } from './wait';

const RETRIES_MS = [100, 500];

/**
 * Repeats a failed read after a moment. Callers often treat a failure as "nothing stored", and
 * would then overwrite or delete existing data.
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

/**
 * Whether repeating is useless, because the user has signed out or switched the identity, or
 * because the phone is locked.
 */
const isLasting = (error: unknown): boolean =>
  hasCode(error, DATABASE_CLOSED) || messageOf(error).includes('User interaction is not allowed');
