import { kvGet, kvSet } from '@/state/persist';
import { createPushDiagnosticsLog } from './create-push-diag-log';

export { CALL_DIAG_MAX, callTag, DIAG_MAX, formatEntry } from './create-push-diag-log';

export const { pushLog, pushCallNoise, readDiagLog, flushDiagLog, clearDiagLog, resetDiagLog } =
  createPushDiagnosticsLog({
    // `persist` is part of an import cycle, so its functions can only be looked up when called.
    storage: async () => ({
      kvGet: (key) => kvGet(key),
      kvSet: (key, value) => kvSet(key, value),
    }),
  });
