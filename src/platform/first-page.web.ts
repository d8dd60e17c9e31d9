import { pause } from '@/lib/wait';
import type * as Phones from './first-page';

/** Then it counts as shown, whatever is missing: somebody may be calling. */
const MOST_MS = 5000;

let note = () => {};
const noted = new Promise<void>((resolve) => {
  note = resolve;
});
const shown = Promise.race([noted.then(picturesLoaded), pause(MOST_MS)]);

export const noteFirstPage: typeof Phones.noteFirstPage = () => note();

export const firstPageShown: typeof Phones.firstPageShown = () => shown;

async function picturesLoaded(): Promise<void> {
  // What has just been drawn asks for them now.
  await pause(0);
  await Promise.allSettled([
    document.fonts.ready,
    ...[...document.images].map((image) => image.decode()),
  ]);
}
