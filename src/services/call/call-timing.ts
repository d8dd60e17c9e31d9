import { serverTimeNow } from '@/core/server-clock';
import { pushLog } from '@/diagnostics/push-diag-log';
import { createCallTiming } from './create-call-timing';

export const { hangupTrace, inviteTrace } = createCallTiming({
  // Looked up when called: that module belongs to a load cycle.
  pushLog: (...entry) => pushLog(...entry),
  now: serverTimeNow,
});
