/** Tells why a call ended. There are none yet. */
export const CallTerminationNotice = () => null;
