const PROMPTED_KEY = 'install.notif_perm_prompted.v1';

interface FirstLoginPermissionPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  ensureNotificationPermission(): Promise<unknown>;
}

/** Asks for the permission to show notifications, once per device and not once per identity. */
export function createFirstLoginNotificationPermission(ports: FirstLoginPermissionPorts) {
  const wasNotifPermPrompted = async (): Promise<boolean> =>
    (await ports.kvGet(PROMPTED_KEY)) === true;

  return {
    wasNotifPermPrompted,

    /**
     * Asks for the permission to show notifications, unless this device has asked before. If an
     * error prevents the question, the next sign-in asks again.
     */
    async maybePromptFirstLoginNotifPermission(): Promise<
      { prompted: false } | { prompted: true; result: unknown }
    > {
      if (await wasNotifPermPrompted()) return { prompted: false };
      const result = await ports.ensureNotificationPermission();
      await ports.kvSet(PROMPTED_KEY, true);
      return { prompted: true, result };
    },
  };
}
