/** Notifications are not available yet, so there are none to remove. */
export const onLogoutClearNotifications = async (): Promise<void> => {};
export const onEnterConversation = async (_conversationId: string): Promise<void> => {};
