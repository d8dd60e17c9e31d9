export type PublishTracking = ReturnType<typeof createPublishTracking>;

/**
 * Knows of the device's publishes, so that a device that its server doesn't list yet isn't taken for
 * one that was thrown out.
 */
export function createPublishTracking() {
  const running = new Map<string, number>();
  let changes = 0;
  let clockRejected = false;

  return {
    isPublishing: (deviceId: string) => running.has(deviceId),
    /** Changes whenever a publish begins or ends. */
    changes: () => changes,
    /** Whether the last publish failed because the server didn't accept its time. */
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
