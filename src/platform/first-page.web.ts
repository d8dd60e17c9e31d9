import { pause } from '@/lib/wait';
import type * as Phones from './first-page';

/**
 * After this time the page counts as shown even if pictures are still loading. Otherwise a slow
 * connection would delay the postponed work, which includes receiving calls.
 */
const MOST_MS = 5000;

let note = () => {};
const noted = new Promise<void>((resolve) => {
  note = resolve;
});
const shown = Promise.race([noted.then(picturesLoaded), pause(MOST_MS)]);

export const noteFirstPage: typeof Phones.noteFirstPage = () => note();

export const firstPageShown: typeof Phones.firstPageShown = () => shown;

async function picturesLoaded(): Promise<void> {
  // Waits until the page is drawn. Before that, the browser hasn't begun to load its pictures and
  // fonts, so the code below would find nothing to wait for.
  await pause(0);
  await Promise.allSettled([
    document.fonts.ready,
    ...[...document.images].map((image) => image.decode()),
  ]);
}
