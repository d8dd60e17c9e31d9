import type { MediaAccess, MediaPermission } from '@/platform/media/media-library';
import type { Permission } from '@/platform/permissions';
import type { AppLock } from './create-app-lock';

export type MediaPurpose = 'save' | 'chat' | 'avatar';

const ACCESS: Record<MediaPurpose, MediaAccess> = {
  save: { writeOnly: true, kinds: ['photo'] },
  chat: { writeOnly: false, kinds: ['photo', 'video'] },
  avatar: { writeOnly: false, kinds: ['photo'] },
};

/** The platform modules are passed as functions, so that each is loaded only at its first use. */
interface SystemUiPorts extends Pick<AppLock, 'beginSystemUI' | 'finishSystemUI' | 'endSystemUI'> {
  serverTimeNow(): number;
  isInFront(): boolean;
  imagePicker(): Promise<
    Pick<typeof import('@/platform/media/image-picker'), 'pickPicture' | 'takePicture'>
  >;
  mediaLibrary(): Promise<
    Pick<
      typeof import('@/platform/media/media-library'),
      'canReselectMedia' | 'getMediaPermission' | 'requestMediaPermission' | 'reselectMedia'
    >
  >;
  permissions(): Promise<
    Pick<typeof import('@/platform/permissions'), 'getPermission' | 'requestPermission'>
  >;
}

/**
 * Opens system screens, such as the photo picker, without locking the app when the user returns.
 */
export function createSystemUi(ports: SystemUiPorts) {
  async function withSystemUI<T>(operation: () => Promise<T>): Promise<T> {
    ports.beginSystemUI(ports.serverTimeNow());
    try {
      return await operation();
    } finally {
      ports.finishSystemUI();
    }
  }

  /**
   * Asks for a permission. The system's dialog doesn't lock the app if the app is in front.
   * Otherwise the app locks as usual, for example while a call is answered from its notification.
   */
  const withPermissionDialog = <T>(ask: () => Promise<T>): Promise<T> =>
    ports.isInFront() ? withSystemUI(ask) : ask();

  const pickFromLibrary = () => withSystemUI(async () => (await ports.imagePicker()).pickPicture());

  const pickFromCamera = (options: { quality: number }) =>
    withSystemUI(async () => (await ports.imagePicker()).takePicture(options));

  const getMediaLibraryPermission = async (purpose: MediaPurpose): Promise<MediaPermission> =>
    (await ports.mediaLibrary()).getMediaPermission(ACCESS[purpose]);

  const askMediaLibraryPermission = (purpose: MediaPurpose): Promise<MediaPermission> =>
    withSystemUI(async () => (await ports.mediaLibrary()).requestMediaPermission(ACCESS[purpose]));

  async function reselectMediaLibraryPermission(purpose: MediaPurpose): Promise<void> {
    const { canReselectMedia, reselectMedia } = await ports.mediaLibrary();
    if (canReselectMedia) await withSystemUI(() => reselectMedia(ACCESS[purpose].kinds));
  }

  const getMicPermission = async (): Promise<Permission> =>
    (await ports.permissions()).getPermission('microphone');

  const askMicPermission = (): Promise<Permission> =>
    withPermissionDialog(async () => (await ports.permissions()).requestPermission('microphone'));

  /**
   * Resolves to whether the app may use the microphone. Asks the user if that hasn't been decided
   * yet.
   */
  async function ensureMicPermission(): Promise<boolean> {
    const current = await getMicPermission();
    if (current.granted || !current.canAskAgain) return current.granted;
    return (await askMicPermission()).granted;
  }

  return {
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
    endSystemUI: ports.endSystemUI,
  };
}

export type SystemUi = ReturnType<typeof createSystemUi>;
