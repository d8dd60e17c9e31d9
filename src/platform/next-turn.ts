/**
 * Resolves as soon as what waits for the thread has had it: touches, drawing, the network. A timer
 * would cost a whole frame, and may stand still while the app is in the background. This callback
 * is just the last in the thread's own queue, and needs neither frames nor a screen.
 */
export const nextTurn = (): Promise<void> =>
  new Promise((resolve) => void requestIdleCallback(() => resolve()));
