import { logFailure } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import type { DeviceSession } from './device-record';

/** Tells of every saved record: screens by a number that rises, others by the record itself. */
export function createSavedSessions() {
  const epoch = createSnapshot(0);
  const listeners = new Set<(session: DeviceSession) => void>();

  return {
    deviceSessionEpoch: epoch.get,
    subscribeDeviceSessionEpoch: epoch.subscribe,

    subscribeDeviceSessionSaved(listener: (session: DeviceSession) => void): () => void {
      listeners.add(listener);
      return () => {
        listeners.delete(listener);
      };
    },

    announce(session: DeviceSession): void {
      epoch.set(epoch.get() + 1);
      for (const listener of listeners) {
        try {
          listener(session);
        } catch (error) {
          logFailure('[device] 设备会话变更通知失败:')(error);
        }
      }
    },
  };
}
