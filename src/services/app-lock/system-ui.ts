import { serverTimeNow } from '@/core/server-clock';
import { appState } from '@/platform/app-state';
import * as appLock from './app-lock';
import { createSystemUi } from './create-system-ui';

export type { MediaPurpose } from './create-system-ui';

export const {
  withSystemUI,
  withPermissionDialog,
  pickFromLibrary,
  pickFromCamera,
  getMediaLibraryPermission,
  askMediaLibraryPermission,
  reselectMediaLibraryPermission,
  getMicPermission,
  askMicPermission,
  ensureMicPermission,
  endSystemUI,
} = createSystemUi({
  ...appLock,
  serverTimeNow,
  isInFront: () => appState.current === 'active',
  imagePicker: () => import('@/platform/media/image-picker'),
  mediaLibrary: () => import('@/platform/media/media-library'),
  permissions: () => import('@/platform/permissions'),
});
