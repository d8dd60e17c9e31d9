import { ERRLOG_BASE_URL } from '@/core/build-config';
import { serverTimeNow } from '@/core/server-clock';
import { logStatus } from '@/diagnostics/app-log';
import { openLogUploadPort } from '@/diagnostics/log-sink';
import { appState } from '@/platform/app-state';
import { primitives } from '@/platform/primitives';
import { loadDeviceSession } from '@/services/e2ee/device-session';
import { kvGet, kvSet, secureGet, secureSet } from '@/state/persist';
import { createUploadIdentity } from './upload-identity';
import { type ErrorUploadPorts, runUpload, type UploadResult } from './upload-runner';

/** The storage key of the upload setting. If its value is false, no log is sent. */
export const AUTO_UPLOAD_KEY = 'errlog.autoUpload';

const START_DELAY_MS = 10_000;

const { loadUploadIdentity } = createUploadIdentity({ secureGet, secureSet, loadDeviceSession });

let isStarted = false;

/** Sends the log shortly after the start, and each time the app goes to the background. */
export function startErrorUpload(): void {
  if (isStarted || !ERRLOG_BASE_URL) return;
  isStarted = true;
  setTimeout(() => void uploadErrorLogsNow('startup'), START_DELAY_MS);
  appState.subscribe((state) => {
    if (state === 'background') void uploadErrorLogsNow('background');
  });
}

export const uploadErrorLogsNow = (reason = 'manual'): Promise<UploadResult> =>
  runUpload(currentPorts(), reason);

const currentPorts = (): ErrorUploadPorts => ({
  baseUrl: ERRLOG_BASE_URL,
  port: openLogUploadPort(logStatus().profile),
  identity: loadUploadIdentity,
  enabled: async () => (await kvGet(AUTO_UPLOAD_KEY)) !== false,
  store: {
    get: async (key) => {
      const text = await kvGet(key);
      return typeof text === 'string' ? text : null;
    },
    set: kvSet,
  },
  profile: logStatus().profile,
  now: serverTimeNow,
  random: (length) => primitives.randomBytes(length),
});
