import { logFailure } from '@/lib/errors';
import type * as Settings from '@/platform/app-settings';
import { hasCamera } from '@/platform/has-camera';
import { hasMicrophone } from '@/platform/has-microphone';
import type * as Permissions from '@/platform/permissions';
import type { Permission } from '@/platform/permissions';
import type { SystemUi } from '@/services/app-lock/create-system-ui';
import * as systemUi from '@/services/app-lock/system-ui';

/**
 * Whether a call can begin with what the user has allowed. It needs a microphone, but works without
 * a camera.
 */
export type CallPermissionResult =
  | { ok: false; blocked: 'microphone'; needsSettings: boolean; isMissing: boolean }
  | {
      ok: true;
      cameraAllowed?: boolean;
      cameraNeedsSettings?: boolean;
      isCameraMissing?: boolean;
    };

/** The platform's modules are functions here, so that they are loaded only when first needed. */
interface CallPermissionsPorts {
  systemUi: Pick<SystemUi, 'askMicPermission' | 'withPermissionDialog'>;
  permissions(): Promise<
    Pick<typeof Permissions, 'getPermission' | 'requestPermission' | 'requestHeadsets'>
  >;
  settings(): Promise<Pick<typeof Settings, 'openAppSettings'>>;
  hasMicrophone(): Promise<boolean>;
  hasCamera(): Promise<boolean>;
}

/**
 * Checks whether calls may use microphone and camera, and asks the user for missing permissions.
 */
export function createCallPermissions({
  systemUi,
  permissions,
  settings,
  hasMicrophone,
  hasCamera,
}: CallPermissionsPorts) {
  const read = async (device: 'microphone' | 'camera') =>
    (await permissions()).getPermission(device);

  const askCamera = () =>
    systemUi.withPermissionDialog(async () => (await permissions()).requestPermission('camera'));

  /**
   * The request for the Bluetooth headset permission. After a refusal, calls use the phone's own
   * sound.
   */
  let headsets: Promise<unknown> | undefined;
  function askForHeadsets(): Promise<unknown> {
    headsets ??= systemUi
      .withPermissionDialog(async () => (await permissions()).requestHeadsets())
      .catch((error) => {
        // Asking for the headset permission fails without a screen, for example if a call was
        // answered from its notification. The next call asks again.
        headsets = undefined;
        logFailure('[call-runtime] 取蓝牙耳机权限失败:')(error);
      });
    return headsets;
  }

  async function ensureMicrophone(): Promise<boolean> {
    const isAllowed = await ensure(() => read('microphone'), systemUi.askMicPermission, {
      barred: '[call-runtime] 麦克风权限已被永久拒绝(canAskAgain=false),需去系统设置开启',
      refused: '[call-runtime] 用户拒绝了麦克风权限 —— 本次通话将没有上行音频',
      failed: '[call-runtime] 取麦克风权限失败:',
    });
    if (isAllowed) await askForHeadsets();
    return isAllowed;
  }

  const ensureCamera = (): Promise<boolean> =>
    ensure(() => read('camera'), askCamera, {
      barred: '[call-runtime] 摄像头权限已被永久拒绝(canAskAgain=false),需去系统设置开启',
      refused: '[call-runtime] 用户拒绝了摄像头权限 —— 本次通话没有本地画面',
      failed: '[call-runtime] 取摄像头权限失败:',
    });

  return {
    ensureMicrophone,
    ensureCamera,

    async micPermissionGranted(): Promise<boolean> {
      const known = await read('microphone').catch(logFailure('[call-runtime] 读麦克风权限失败:'));
      return known?.granted ?? false;
    },

    cameraPermissionGranted: async (): Promise<boolean> => (await read('camera')).granted,

    /**
     * Asks for the permission to use microphone and camera, as far as the call needs them and the
     * system still shows the question.
     */
    async ensureCallPermissions(
      mediaType: 'audio' | 'video',
      skipMicrophone = false,
    ): Promise<CallPermissionResult> {
      if (!skipMicrophone) {
        const microphone = await read('microphone');
        const needsSettings = onlySettingsHelp(microphone);
        const isAllowed = !needsSettings && (await ensureMicrophone());
        // The microphone may have been unplugged since it was allowed.
        const isMissing = !needsSettings && !(await hasMicrophone());
        if (!isAllowed || isMissing) {
          return { ok: false, blocked: 'microphone', needsSettings, isMissing };
        }
      }
      if (mediaType !== 'video') return { ok: true };

      const camera = await read('camera');
      const cameraNeedsSettings = onlySettingsHelp(camera);
      if (!cameraNeedsSettings && !(await hasCamera())) {
        return { ok: true, cameraAllowed: false, isCameraMissing: true };
      }
      const cameraAllowed = camera.granted || (!cameraNeedsSettings && (await ensureCamera()));
      return { ok: true, cameraAllowed, cameraNeedsSettings };
    },

    async openAppSettings(): Promise<void> {
      const open = async () => (await settings()).openAppSettings();
      await open().catch(logFailure('[call-runtime] 打不开系统设置:'));
    },
  };
}

const onlySettingsHelp = ({ granted, status, canAskAgain }: Permission): boolean =>
  !granted && (status === 'denied' || !canAskAgain);

async function ensure(
  read: () => Promise<Permission>,
  ask: () => Promise<Permission>,
  texts: { barred: string; refused: string; failed: string },
): Promise<boolean> {
  try {
    const known = await read();
    if (known.granted) return true;
    const { granted } = known.canAskAgain ? await ask() : known;
    if (!granted) console.warn(known.canAskAgain ? texts.refused : texts.barred);
    return granted;
  } catch (error) {
    logFailure(texts.failed)(error);
    return false;
  }
}

export const {
  ensureMicrophone,
  ensureCamera,
  micPermissionGranted,
  cameraPermissionGranted,
  ensureCallPermissions,
  openAppSettings,
} = createCallPermissions({
  ...{ systemUi, hasCamera, hasMicrophone },
  permissions: () => import('@/platform/permissions'),
  settings: () => import('@/platform/app-settings'),
});
