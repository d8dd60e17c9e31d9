import { Unzlib } from 'fflate';
import { breathe } from '@/lib/breather';
import { CodedError } from '@/lib/errors';

const HEADER_BYTES = 54;
const WHITE = 255;

/**
 * Puts a transparent PNG on white. The result is a BMP, which needs no compression. `null` if the
 * PNG isn't in the format that Android uses for transparent pictures. A large one takes a phone
 * seconds, during which the app keeps responding.
 */
export async function onWhite(png: Uint8Array): Promise<Uint8Array | null> {
  const view = new DataView(png.buffer, png.byteOffset, png.length);
  const [width, height] = [view.getUint32(16), view.getUint32(20)];
  // Only PNGs with eight bits each for red, green, blue and opacity are supported, and no
  // interlaced ones.
  if (view.getUint16(24) !== 0x0806 || view.getUint8(28) !== 0) return null;
  const rowBytes = 4 * width;
  const rows = await unpackRows(png, view, height * (rowBytes + 1));
  const bmp = emptyBmp(width, height);
  let above = new Uint8Array(rowBytes);
  for (let y = 0; y < height; y += 1) {
    await breathe();
    const start = y * (rowBytes + 1);
    const row = rows.subarray(start + 1, start + 1 + rowBytes);
    restore(row, above, rows[start] ?? 0);
    // A BMP begins with the lowest row, and has blue before red.
    let target = HEADER_BYTES + (height - 1 - y) * bmpRowBytes(width);
    for (let at = 0; at < rowBytes; at += 4) {
      const opacity = (row[at + 3] ?? 0) / 255;
      for (let colour = at + 2; colour >= at; colour -= 1) {
        bmp[target++] = Math.round((row[colour] ?? 0) * opacity + WHITE * (1 - opacity));
      }
    }
    above = row;
  }
  return bmp;
}

/**
 * Unpacks the pixels of a PNG, which can be split into many chunks. Throws if some are missing,
 * because the disk was full when the PNG was written.
 */
async function unpackRows(png: Uint8Array, view: DataView, length: number) {
  const rows = new Uint8Array(length);
  let end = 0;
  const unpacking = new Unzlib((part) => {
    rows.set(part, end);
    end += part.length;
  });
  for (let start = 8; start < png.length; start += 12 + view.getUint32(start)) {
    if (view.getUint32(start + 4) !== 0x49444154) continue;
    await breathe();
    unpacking.push(png.subarray(start + 8, start + 8 + view.getUint32(start)));
  }
  if (end < length) throw new CodedError('ENOSPC', 'No space left on device');
  return rows;
}

/**
 * Restores the pixels of a row. A PNG stores only their difference from the pixels to the left and
 * above.
 */
function restore(row: Uint8Array, above: Uint8Array, filter: number): void {
  for (let at = 0; at < row.length; at += 1) {
    const left = at < 4 ? 0 : (row[at - 4] ?? 0);
    const up = above[at] ?? 0;
    const corner = at < 4 ? 0 : (above[at - 4] ?? 0);
    row[at] = (row[at] ?? 0) + guess(filter, left, up, corner);
  }
}

function guess(filter: number, left: number, up: number, corner: number): number {
  if (filter === 0) return 0;
  if (filter === 1) return left;
  if (filter === 2) return up;
  return filter === 3 ? (left + up) >> 1 : nearest(left, up, corner);
}

function nearest(left: number, up: number, corner: number): number {
  const toLeft = Math.abs(up - corner);
  const toUp = Math.abs(left - corner);
  const toCorner = Math.abs(left + up - 2 * corner);
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}

/** In a BMP, the length of each row is a multiple of four bytes. */
const bmpRowBytes = (width: number): number => 4 * Math.ceil((3 * width) / 4);

function emptyBmp(width: number, height: number): Uint8Array {
  const bmp = new Uint8Array(HEADER_BYTES + height * bmpRowBytes(width));
  const view = new DataView(bmp.buffer);
  view.setUint16(0, 0x424d);
  view.setUint32(2, bmp.length, true);
  view.setUint32(10, HEADER_BYTES, true);
  view.setUint32(14, 40, true);
  view.setInt32(18, width, true);
  view.setInt32(22, height, true);
  view.setUint16(26, 1, true);
  view.setUint16(28, 24, true);
  return bmp;
}
