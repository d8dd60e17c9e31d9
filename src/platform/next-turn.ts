/**
 * Resolves after the thread has handled what is waiting: touches, drawing, the network. A timer
 * would take a whole frame, and may stop while the app is in the background. This callback is
 * simply put at the end of the thread's queue, and needs neither frames nor a screen.
 */
export const nextTurn = (): Promise<void> =>
  new Promise((resolve) => void requestIdleCallback(() => resolve()));
