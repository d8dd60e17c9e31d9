import { kvGet, kvSet } from '@/state/persist-kv';
import { createPushDiagnosticsLog } from './create-push-diag-log';

export { CALL_DIAG_MAX, callTag, DIAG_MAX, formatEntry } from './create-push-diag-log';

export const { pushLog, pushCallNoise, readDiagLog, flushDiagLog, clearDiagLog, resetDiagLog } =
  createPushDiagnosticsLog({
    storage: async () => ({ kvGet, kvSet }),
  });
