import type { MessageLifecycle } from './message-lifecycle';

/** The identity for which messaging runs, and its connection. */
export type RunningAccount = Pick<
  MessageLifecycle,
  | 'session'
  | 'sameAccount'
  | 'deps'
  | 'transport'
  | 'waitForBlockList'
  | 'isConnected'
  | 'visibleFromReady'
>;
