import { BOOT_T, getBootSteps } from '@/boot/boot-clock';
import { netMsNow } from '@/services/http/net-time';
import { kvGet, kvSet } from '@/state/persist-kv';
import { createColdStartDiagnostics } from './create-cold-start';
import { pushLog } from './push-diag-log';
import { getLastSyncTiming } from './sync-timing';

export { formatBootChain, formatHydrateDetail, formatMilestones } from './cold-start-format';
export { COLD_START_KEY } from './create-cold-start';

export const { markColdStart, markHydrateSub, markHydrateOffset, timedHydrate, readColdStart } =
  createColdStartDiagnostics({
    kvGet,
    kvSet,
    lastSyncTiming: getLastSyncTiming,
    netMs: netMsNow,
    bootT: BOOT_T,
    bootSteps: getBootSteps,
    log: (message, ctx) => pushLog('cold-start', 'info', message, { ctx }),
  });
