import { router } from 'expo-router';
import { nowMonotonic } from '@/lib/monotonic-clock';

/** How long a new page takes at most to cover the old one, on a slow phone. */
const COMING_MS = 1000;

let last: { address: string; at: number } | undefined;
let open: string[] = [];

/**
 * To be called with the keys of the root stack's pages whenever they change. Once a page has
 * closed, opening it again no longer counts as a double tap.
 */
export function noteOpenPages(keys: string[]): void {
  if (!open.every((key) => keys.includes(key))) last = undefined;
  open = keys;
}

// Makes `router.push` ignore the second tap of a double tap. It would open the new page twice,
// because the old one accepts presses until it is covered.
const { push, back } = router;
router.push = (href, options) => {
  const address = JSON.stringify(href);
  const now = nowMonotonic();
  if (last?.address === address && now - last.at < COMING_MS) return;
  last = { address, at: now };
  push(href, options);
};

// Lets the user open the same page again right after going back. `noteOpenPages` isn't enough,
// because it isn't told of pages inside another one, such as those of a meeting.
router.back = () => {
  last = undefined;
  back();
};
