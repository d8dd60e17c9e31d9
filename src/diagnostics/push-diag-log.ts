import { kvGet, kvSet } from '@/state/persist';
import { createPushDiagnosticsLog } from './create-push-diag-log';

export { CALL_DIAG_MAX, callTag, DIAG_MAX, formatEntry } from './create-push-diag-log';

export const { pushLog, pushCallNoise, readDiagLog, flushDiagLog, clearDiagLog, resetDiagLog } =
  createPushDiagnosticsLog({
    // `persist` belongs to a load cycle, so its functions may be looked up only when they are called.
    storage: async () => ({
      kvGet: (key) => kvGet(key),
      kvSet: (key, value) => kvSet(key, value),
    }),
  });
