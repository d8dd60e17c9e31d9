import { router } from 'expo-router';
import { nowMonotonic } from '@/lib/monotonic-clock';

/** By then the new page covers the one that was pressed, also on a busy phone. */
const COMING_MS = 1000;

let last: { address: string; at: number } | undefined;
let open: string[] = [];

/** Takes the keys of all open pages. When one has gone, the same may open again at once. */
export function noteOpenPages(keys: string[]): void {
  if (!open.every((key) => keys.includes(key))) last = undefined;
  open = keys;
}

// A page takes presses until the next one covers it: a double tap would open that twice.
const { push, back } = router;
router.push = (href, options) => {
  const address = JSON.stringify(href);
  const now = nowMonotonic();
  if (last?.address === address && now - last.at < COMING_MS) return;
  last = { address, at: now };
  push(href, options);
};

// The keys of pages within a page, as in a meeting, aren't among the open ones.
router.back = () => {
  last = undefined;
  back();
};
