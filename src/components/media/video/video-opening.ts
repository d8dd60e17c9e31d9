import { serverTimeNow } from '@/core/server-clock';
import { hasCode, logFailure, messageOf } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { whileCurrent } from '@/lib/while-current';
import { appState } from '@/platform/app-state';
import type { VideoPlayer } from '@/platform/media/video-player';
import { type MediaItem, mediaItemKey, mediaItemRefs } from '@/services/chat/codecs/media-items';
import type * as VideoAccess from '@/services/media/access/video-access';
import { isStorageFullError } from '@/services/media/transfer/transfer-storage';

interface VideoOpeningState {
  /** Whether the app is still checking if the video is on this device. */
  checking: boolean;
  loading: boolean;
  /** Progress of the download, from 0 to 1. */
  progress: number;
  /** Address of a file that can be played. */
  uri?: string;
  /** "forever" if this browser can't play the video, so that another attempt won't help. */
  failed: boolean | 'forever';
  isStorageFull: boolean;
  /** Whether the player has loaded the video and should be visible. */
  shown: boolean;
  /** Whether the first frame has been drawn. */
  ready: boolean;
  /**
   * Whether the user has left the app or got a call. The video then starts again only after a
   * press.
   */
  interrupted: boolean;
}

export interface VideoOpeningPorts {
  access: Pick<
    typeof VideoAccess,
    'readableVideoUri' | 'cachedVideoUri' | 'resolveVideoUri' | 'invalidateVideoCache'
  >;
  /**
   * The video and its file. Both are functions because they change when the upload of a sent video
   * ends.
   */
  video(): MediaItem;
  localUri(): string | undefined;
  /** Plays the video. Without a player, the file goes to `onOpen`. */
  player?: VideoPlayer;
  onOpen(uri: string): void;
  /** Whether the video is a page of a gallery, where it is loaded into the player without a tap. */
  isPage: boolean;
}

const UNKNOWN: VideoOpeningState = {
  ...{ checking: true, loading: false, progress: 0, failed: false, isStorageFull: false },
  ...{ shown: false, ready: false, interrupted: false },
};

type Step = <V>(work: Promise<V>) => Promise<V>;

/**
 * The steps from one video to its player:
 *
 *   checking ──> missing ──a tap──> loading ──> here ──a tap──> shown ──closed──> here
 *       └────────────────────────────────────────↑
 *
 * If the download or the player fails, the next tap tries again. On a gallery page, a video that is
 * on this device is shown without a tap, and starts once the page is on the screen, even right after
 * the download.
 */
export function createVideoOpening(ports: VideoOpeningPorts) {
  const { access, player, isPage } = ports;
  const state = createSnapshot(UNKNOWN);
  /** Changes whenever running work becomes out of date, so that its results can be ignored. */
  let generation = 0;
  let opening: number | undefined;
  let isActive = true;
  let isPrepared = false;
  /**
   * Whether a broken copy was already deleted, so that the next tap downloads it again. If the new
   * copy can't be played either, the file isn't damaged, and more downloads would only waste data.
   */
  let isRenewed = false;

  const show = (change: Partial<VideoOpeningState>) => state.set({ ...state.get(), ...change });
  const sha = () => mediaItemRefs(ports.video())[0]?.sha256.slice(0, 12);

  const readable = async (uri?: string) => (uri ? access.readableVideoUri(uri) : null);
  const cached = async () =>
    mediaItemKey(ports.video()) ? access.cachedVideoUri(ports.video()) : null;
  const onDevice = async () => (await readable(ports.localUri())) ?? cached();

  const inTime = <T>(task: (step: Step) => Promise<T>) => whileCurrent(() => generation, task);

  async function check(): Promise<void> {
    const uri = await inTime((step) => step(onDevice())).catch(
      logFailure('[media.video] availability_failed', { sha: sha() }),
    );
    // Ignores the result if the search for a copy on this device is out of date, or if a tap has
    // already begun to open the video.
    if (uri === 'stale' || !state.get().checking) return;
    show({ checking: false, uri: uri ?? undefined });
    prepare();
  }

  function prepare(): void {
    if (!isPage || isPrepared || !state.get().uri) return;
    isPrepared = true;
    void open(false);
  }

  async function open(isAsked: boolean): Promise<void> {
    const begun = generation;
    const hasLocal = !!ports.localUri();
    if (opening === begun || !(hasLocal || mediaItemKey(ports.video()))) return;
    opening = begun;
    const since = serverTimeNow();
    const { uri, interrupted } = state.get();
    show({
      ...{ checking: false, loading: !uri && !hasLocal, progress: 0, failed: false, ready: false },
      interrupted: isPage && interrupted,
    });
    await inTime((step) => find(isAsked, step)).catch((error) => {
      const storageFull = isStorageFullError(error);
      const details = { sha: sha(), hasLocal, ms: serverTimeNow() - since, storageFull };
      const { code } = Object(error);
      console.warn('[media.video] preview_failed', { ...details, code, error: messageOf(error) });
      show({ uri: undefined, failed: true, isStorageFull: storageFull });
    });
    if (opening === begun) opening = undefined;
    if (generation !== begun) return;
    show({ loading: false });
    prepare();
  }

  async function find(isAsked: boolean, step: Step): Promise<void> {
    const since = serverTimeNow();
    const known = await step(readable(state.get().uri ?? ports.localUri()));
    const found = known ?? (await step(onDevice()));
    if (found) {
      await present(found, step);
      if (!player || isPage) return;
      const source = known ? 'local' : 'remote';
      const details = { sha: sha(), source, ms: serverTimeNow() - since };
      console.info('[media.video] preview_prepared', details);
      return;
    }
    isPrepared = false;
    show({ uri: undefined, loading: isAsked });
    if (!isAsked) return;
    const begun = generation;
    const onProgress = (progress: number) => {
      if (generation === begun) show({ progress });
    };
    show({ uri: await step(access.resolveVideoUri(ports.video(), onProgress)) });
  }

  async function present(uri: string, step: Step): Promise<void> {
    show({ uri });
    if (!player) {
      if (appState.current === 'active') ports.onOpen(uri);
      return;
    }
    isPrepared = true;
    player.pause();
    await step(player.load(uri));
    show({ shown: true });
  }

  function hide(change: Partial<VideoOpeningState> = {}): void {
    generation += 1;
    isPrepared = false;
    show({ ...change, shown: false, ready: false });
  }

  const interrupt = () => show({ interrupted: true });

  function onPlayerError(error: Error): void {
    console.warn('[media.video] playback_failed', { sha: sha(), error: messageOf(error) });
    if (!isRenewed) {
      access
        .invalidateVideoCache(ports.video())
        .catch(logFailure('[media.video] cache_invalidate_failed'));
    }
    const isUnplayable = isRenewed && hasCode(error, 'ERR_VIDEO_UNPLAYABLE');
    isRenewed = true;
    hide({ uri: undefined, failed: isUnplayable ? 'forever' : true, loading: false });
  }

  return {
    state,

    /** Checks again whether the video is on this device, unless it is being opened or watched. */
    checkAgain(): void {
      if (state.get().shown || opening === generation) return;
      hide({ ...UNKNOWN, uri: undefined });
      void check();
    },

    /**
     * Starts to follow the player and the app's state. The returned function stops following them.
     */
    follow(): () => void {
      const stops = [
        player?.on('error', onPlayerError),
        appState.subscribe((now) => {
          if (now !== 'active') interrupt();
        }),
      ];
      return () => {
        generation += 1;
        for (const stop of stops) stop?.();
      };
    },

    /** Call this when the video's page comes onto the screen or leaves it. */
    setActive(active: boolean): void {
      if (active === isActive) return;
      isActive = active;
      show({ interrupted: false });
      if (active || !state.get().shown) return;
      hide();
      prepare();
    },

    open(): void {
      if (isActive) void open(true);
    },
    close: () => hide(),
    interrupt,
    onFirstFrame(): void {
      if (state.get().shown) show({ ready: true });
    },
    dismissNotice: () => show({ isStorageFull: false }),
  };
}
