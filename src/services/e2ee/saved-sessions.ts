import { createListeners } from '@/lib/listeners';
import { createSnapshot } from '@/lib/snapshot';
import type { DeviceSession } from './device-record';

/**
 * Passes this device's own keys to listeners whenever they are saved. Screens only get a counter,
 * which grows each time.
 */
export function createSavedSessions() {
  const epoch = createSnapshot(0);
  const listeners = createListeners<[session: DeviceSession]>('[device] 设备会话变更通知失败:');

  return {
    deviceSessionEpoch: epoch.get,
    subscribeDeviceSessionEpoch: epoch.subscribe,

    subscribeDeviceSessionSaved: listeners.add,

    announce(session: DeviceSession): void {
      epoch.set(epoch.get() + 1);
      listeners.tell(session);
    },
  };
}
