import { t } from '@/i18n/i18n';
import { cutText } from '@/lib/cut-text';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSnapshot } from '@/lib/snapshot';
import { LISTS_PICTURES, type MediaAsset } from '@/platform/media/media-library';
import {
  ALBUM_MAX,
  CAPTION_MAX_LEN,
  FILE_MAX_BYTES,
  VIDEO_MAX_BYTES,
} from '@/services/chat/codecs/media-limits';
import {
  checkLocalMediaSize,
  mediaSizeErrorMessage,
  partitionMediaBySize,
} from '@/services/media/media-size';
import type { AlbumItem } from '@/services/media/sending/media-outgoing-types';
import { resolveAlbumAssetUri, resolveAlbumPicks } from './album-picks';

interface AlbumSelectionPorts {
  /** The items that were picked before the app was locked. */
  before?: readonly MediaAsset[];
  /**
   * Returns the address of a photo or video in the phone's library. Null if iOS can't load a video.
   * Rejects if the app may no longer read the item.
   */
  fileOf(assetId: string): Promise<string | null>;
  /**
   * Returns the files that the user has just chosen in the browser's file dialog. They are selected
   * at once, without a tap.
   */
  takeChosen(): MediaAsset[];
  /** Shows the text to the user. */
  onProblem(text: string): void;
  onSend(items: AlbumItem[], caption: string): void;
}

const limitOf = (isVideo: boolean): number => (isVideo ? VIDEO_MAX_BYTES : FILE_MAX_BYTES);

/**
 * The items picked from the phone's library, in the order in which they were picked:
 *
 *   access changes ──> items that are still readable stay, newly chosen ones are added
 *   tap on an item ──> small enough? ──> picked or unpicked     (one tap after another)
 *   send ──> waits for the earlier taps ──> all items that are small enough are sent
 */
export function createAlbumSelection(ports: AlbumSelectionPorts) {
  const picked = createSnapshot<readonly MediaAsset[]>(ports.before ?? []);
  let isReadable = () => false;
  let inOrder = createQueue();
  let sending: (() => boolean) | undefined;
  /** Items that were chosen in the browser's file dialog and aren't in `picked` yet. */
  let arrivals: MediaAsset[] = [];

  const fileOf = ({ id }: MediaAsset) => ports.fileOf(id);

  /**
   * Returns a function that tells whether the work that begins now may still go on. It may not once
   * the app's access to the library has changed, or after `clear`.
   */
  function beginStep(): () => boolean {
    const [isAllowed, queue] = [isReadable, inOrder];
    return () => isAllowed() && inOrder === queue;
  }

  function isIn(list: readonly MediaAsset[], { id }: MediaAsset): boolean {
    return list.some((asset) => asset.id === id);
  }

  async function add(asset: MediaAsset, isValid: () => boolean): Promise<void> {
    if (picked.get().length >= ALBUM_MAX) {
      // A browser's file dialog has no limit. One message is enough for all files that are too many.
      if (asset === arrivals.at(-1)) ports.onProblem(t('一次最多发送 {n} 个', { n: ALBUM_MAX }));
      return;
    }
    const isVideo = asset.mediaType === 'video';
    // If this browser can't show a picture, others couldn't see it either. A video that it can't play
    // couldn't be sent, because the app can't make a cover of it. Phones are exempt: they list some
    // good pictures without a size.
    if (!LISTS_PICTURES && asset.width === 0) {
      const refusal = isVideo
        ? '此浏览器无法播放这个视频，请作为文件发送'
        : '此浏览器无法显示这张图片，请作为文件发送';
      return ports.onProblem(t(refusal));
    }
    const limit = limitOf(isVideo);
    const check = await checkLocalMediaSize(await resolveAlbumAssetUri(asset, fileOf), limit);
    if (!isValid()) return;
    if (check.ok) picked.set([...picked.get(), asset]);
    else ports.onProblem(mediaSizeErrorMessage(check.reason, limit));
  }

  async function pick(asset: MediaAsset, isValid: () => boolean): Promise<void> {
    try {
      await add(asset, isValid);
    } catch (error) {
      const { code } = Object(error);
      logFailure('[album] 选择媒体时读取文件大小失败:', { code })(error);
      if (isValid()) ports.onProblem(t('发送失败'));
    }
  }

  async function isStillReadable(asset: MediaAsset): Promise<boolean> {
    try {
      await fileOf(asset);
      return true;
    } catch (error) {
      logFailure('[album] 授权变化后核对已选媒体失败', { id: asset.id })(error);
      return false;
    }
  }

  async function handOver(caption: string, isValid: () => boolean): Promise<void> {
    await inOrder(async () => {});
    if (!isValid()) return;
    const items = await resolveAlbumPicks(picked.get(), fileOf);
    if (!isValid() || items.length === 0) return;
    const { accepted, rejected } = await partitionMediaBySize(
      items,
      ({ uri }) => uri,
      checkLocalMediaSize,
      ({ mime }) => limitOf(mime.startsWith('video/')),
    );
    if (!isValid()) return;
    const [first] = rejected;
    if (first) ports.onProblem(mediaSizeErrorMessage(first.reason, first.maxBytes));
    if (accepted.length > 0) ports.onSend(accepted, cutText(caption.trim(), CAPTION_MAX_LEN));
  }

  return {
    picked: { get: picked.get, subscribe: picked.subscribe },

    /**
     * Call this when the app's access to the library has changed. Drops picked items that the app
     * may no longer read, and adds files that the user has just chosen in the browser's file dialog.
     * Taps that are still being handled have no effect once their `isAllowed` returns false. Returns
     * false if the access has changed again in the meantime.
     */
    async open(isGranted: boolean, isAllowed: () => boolean): Promise<boolean> {
      arrivals.push(...ports.takeChosen());
      const before = isGranted ? picked.get() : [];
      const verdicts = await Promise.all(before.map(isStillReadable));
      if (!isAllowed()) return false;
      picked.set(before.filter((_, index) => verdicts[index]));
      if (!isGranted) return true;

      isReadable = isAllowed;
      inOrder = createQueue();
      const isValid = beginStep();
      arrivals = arrivals.filter((asset) => !isIn(picked.get(), asset));
      for (const asset of arrivals) {
        void inOrder(async () => {
          await pick(asset, isValid);
          if (isValid()) arrivals = arrivals.filter(({ id }) => id !== asset.id);
        });
      }
      return true;
    },

    clear(): void {
      inOrder = createQueue();
      picked.set([]);
    },

    toggle(asset: MediaAsset): void {
      const isValid = beginStep();
      void inOrder(async () => {
        if (!isValid()) return;
        if (!isIn(picked.get(), asset)) return pick(asset, isValid);
        picked.set(picked.get().filter(({ id }) => id !== asset.id));
      });
    },

    async send(caption: string): Promise<void> {
      const isValid = beginStep();
      if (sending?.() || !isValid()) return;
      sending = isValid;
      try {
        await handOver(caption, isValid);
      } catch (error) {
        const { code } = Object(error);
        logFailure('[album] 发送前读取媒体失败:', { code })(error);
        if (isValid()) ports.onProblem(t('发送失败'));
      }
      if (sending === isValid) sending = undefined;
    },
  };
}
