import type { MessageLifecycle } from './message-lifecycle';

/** For whom messaging runs, and over what. */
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
