import { BOOT_T, getBootSteps } from '@/boot/boot-clock';
import { netMsNow } from '@/services/http/net-time';
import { kvGet, kvSet } from '@/state/persist';
import { createColdStartDiagnostics } from './create-cold-start';
import { pushLog } from './push-diag-log';
import { getLastSyncTiming } from './sync-timing';

export { formatBootChain, formatHydrateDetail, formatMilestones } from './cold-start-format';
export { COLD_START_KEY } from './create-cold-start';

export const { markColdStart, markHydrateSub, markHydrateOffset, timedHydrate, readColdStart } =
  createColdStartDiagnostics({
    // `persist` is part of an import cycle, so its functions can only be looked up when called.
    kvGet: (key) => kvGet(key),
    kvSet: (key, value) => kvSet(key, value),
    lastSyncTiming: () => getLastSyncTiming(),
    netMs: netMsNow,
    bootT: BOOT_T,
    bootSteps: getBootSteps,
    log: (message, ctx) => pushLog('cold-start', 'info', message, { ctx }),
  });
