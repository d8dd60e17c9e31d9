import { createSnapshot } from '@/lib/snapshot';
import { withSystemUI } from '@/services/app-lock/system-ui';

const asked = createSnapshot(0);

/** How many signatures a wallet is being asked for. It may lie on the table, so screens say so. */
export const signaturesAsked = { get: asked.get, subscribe: asked.subscribe };

/** Around each request for a signature: its user goes to the wallet, and comes back from there. */
export async function askForSignature<T>(ask: () => Promise<T>): Promise<T> {
  asked.set(asked.get() + 1);
  try {
    return await withSystemUI(ask);
  } finally {
    asked.set(asked.get() - 1);
  }
}
