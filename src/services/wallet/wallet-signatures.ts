import { createSnapshot } from '@/lib/snapshot';
import { withSystemUI } from '@/services/app-lock/system-ui';

const asked = createSnapshot(0);

/**
 * How many signatures the app is waiting for. If any, screens ask the user to approve them in the
 * wallet.
 */
export const signaturesAsked = { get: asked.get, subscribe: asked.subscribe };

/**
 * Wraps a request for a signature, so that the app doesn't lock while the user is in the wallet.
 */
export async function askForSignature<T>(ask: () => Promise<T>): Promise<T> {
  asked.set(asked.get() + 1);
  try {
    return await withSystemUI(ask);
  } finally {
    asked.set(asked.get() - 1);
  }
}
