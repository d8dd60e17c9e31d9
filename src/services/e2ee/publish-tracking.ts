export type PublishTracking = ReturnType<typeof createPublishTracking>;

/**
 * Tracks which devices' keys are being sent to the server. Meanwhile, a device that is missing in
 * the server's list doesn't count as removed.
 */
export function createPublishTracking() {
  const running = new Map<string, number>();
  let changes = 0;
  let clockRejected = false;

  return {
    isPublishing: (deviceId: string) => running.has(deviceId),
    /**
     * A counter that grows whenever this phone begins or finishes publishing a device's keys. If it
     * has changed while the server's list of devices was loading, that list may be outdated.
     */
    changes: () => changes,
    /**
     * Whether the server refused the device's keys at the last attempt because this phone's clock
     * is wrong.
     */
    clockRejected: () => clockRejected,

    begin(deviceId: string): void {
      running.set(deviceId, (running.get(deviceId) ?? 0) + 1);
      changes += 1;
    },

    end(deviceId: string, outcome: { clockRejected: boolean }): void {
      const others = (running.get(deviceId) ?? 0) - 1;
      if (others > 0) running.set(deviceId, others);
      else running.delete(deviceId);
      changes += 1;
      clockRejected = outcome.clockRejected;
    },
  };
}
