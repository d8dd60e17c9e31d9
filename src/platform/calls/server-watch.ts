export interface ServerWatch {
  /** Whether a socket to the server would fail now. False if that isn't known. */
  isAway(): Promise<boolean>;
  /** Call this each time a socket to the server has opened. */
  noteReached(): void;
}

/**
 * Tells whether a server that was lost is still away. Only Firefox needs to know that before it
 * opens a socket. The address is the socket's.
 */
export const watchServer = (_address: string): ServerWatch => ({
  isAway: async () => false,
  noteReached() {},
});
