import type { Did } from '@/lib/did';
import type { DeviceSession } from '@/services/e2ee/device-record';

type Merge = () => Promise<boolean>;

interface Batch {
  readers: number;
  merges: Map<string, Promise<boolean>>;
}

/**
 * Answers each request for a group key only once while a peer's messages are being processed. The
 * same request may arrive in several ways at once, and each answer would send the key again.
 */
export function createKeyRequestBatches() {
  const batches = new Map<string, Batch>();

  return async function within<T>(
    { did, deviceId }: DeviceSession,
    peer: Did,
    task: (once: (request: string, merge: Merge) => Promise<boolean>) => Promise<T>,
  ): Promise<T> {
    const key = `${did}/${deviceId}/${peer}`;
    const batch = batches.get(key) ?? { readers: 0, merges: new Map() };
    batches.set(key, batch);
    batch.readers += 1;
    try {
      return await task((request, merge) => {
        const running = batch.merges.get(request) ?? merge();
        batch.merges.set(request, running);
        return running;
      });
    } finally {
      batch.readers -= 1;
      if (batch.readers === 0) batches.delete(key);
    }
  };
}
