/** Asks for what a call needs. There are none yet. */
export const CallPermissionOverlay = () => null;
