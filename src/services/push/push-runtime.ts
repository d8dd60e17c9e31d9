/** Notifications are not available yet, so there are none to remove. */
export const onLogoutClearNotifications = async (): Promise<void> => {};
