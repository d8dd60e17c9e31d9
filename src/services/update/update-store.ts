import { useSyncExternalStore } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import { requestNotificationPermissionBestEffort } from '@/platform/push/notification-permission';
import { kvGet, kvSet } from '@/state/persist';
import { createUpdateStore } from './create-update-store';
import { fetchAppVersion } from './fetch-app-version';
import * as platform from './update-platform';

export const {
  subscribe,
  checkForUpdate,
  getUpdateInfo,
  hasUpdate,
  shouldAutoPrompt,
  markAutoPrompted,
  runColdStartCheck,
  triggerUpgrade,
} = createUpdateStore({
  ...platform,
  ...{ requestNotificationPermissionBestEffort, fetchAppVersion, kvGet, kvSet, serverTimeNow },
});

export const useUpdateInfo = () => useSyncExternalStore(subscribe, getUpdateInfo);
