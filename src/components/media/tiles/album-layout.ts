import type { MediaItem } from '@/services/chat/codecs/media-items';
import { ALBUM_MAX } from '@/services/chat/codecs/media-limits';
import { mediaPreviewSize } from './media-preview-size';

export const ALBUM_WIDTH = 232;
export const ALBUM_GAP = 2;
/** The least width of a single item. It always has a caption, whose words need this much room. */
const LEAST_WITH_CAPTION = 140;

interface Cell {
  x: number;
  y: number;
  w: number;
  h: number;
}

interface AlbumLayout {
  cells: Cell[];
  height: number;
}

const HALF = (ALBUM_WIDTH - ALBUM_GAP) / 2;
const THIRD = (ALBUM_WIDTH - 2 * ALBUM_GAP) / 3;

/**
 * Position and size of each item in an album. Only a single item keeps the proportions of its
 * picture.
 */
export function albumLayout(count: number, first?: Pick<MediaItem, 'w' | 'h'>): AlbumLayout {
  const shown = Math.min(ALBUM_MAX, Math.max(1, Math.floor(count)));
  if (shown === 1) {
    const { width, height } = mediaPreviewSize(first?.w, first?.h, ALBUM_WIDTH, 170);
    return { cells: [{ x: 0, y: 0, w: Math.max(LEAST_WITH_CAPTION, width), h: height }], height };
  }
  if (shown === 2) return grid(2, 2, HALF, 150);
  if (shown === 3) {
    const right = { x: 145, w: 87, h: 76 };
    const cells = [
      { x: 0, y: 0, w: 143, h: 154 },
      { ...right, y: 0 },
      { ...right, y: 78 },
    ];
    return { cells, height: 154 };
  }
  return shown === 4 ? grid(4, 2, HALF, HALF) : grid(shown, 3, THIRD, THIRD);
}

function grid(count: number, columns: number, w: number, h: number): AlbumLayout {
  const cells = Array.from({ length: count }, (_, index) => ({
    x: (index % columns) * (w + ALBUM_GAP),
    y: Math.floor(index / columns) * (h + ALBUM_GAP),
    ...{ w, h },
  }));
  return { cells, height: Math.ceil(count / columns) * (h + ALBUM_GAP) - ALBUM_GAP };
}
