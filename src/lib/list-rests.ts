import { createGrowingRests } from './growing-rests';
import { nowMonotonic } from './monotonic-clock';

/**
 * After how many pages with a single entry a list rests. A page with three entries counts only a
 * third, and so on down to a tenth, so that real lists, which may have tens of thousands of
 * entries, are read without a rest, also from servers that send only a few at once.
 */
const MOST_SINGLE_PAGES = 100;
const LONG_PAGE = 10;
/**
 * How many pages come between later rests. Real lists need this many: some servers send only a few
 * entries at once, and the newest ones come last.
 */
const FEWEST_SINGLE_PAGES = 50;

const FIRST_REST_MS = 10_000;
/** Messages that are only in the store come this late after a false server has become honest. */
const LONGEST_REST_MS = 120_000;

/**
 * Lets lists rest that go on and on. A server can say after each page that there is another one,
 * by mistake or on purpose, and the phone would ask it without a pause. Each rest of a list is
 * twice as long as the last one, and half as many pages come before it, until the list has come to
 * its end.
 */
export function createListRests(mostSinglePages = MOST_SINGLE_PAGES) {
  const rests = createGrowingRests<string>(FIRST_REST_MS, LONGEST_REST_MS);
  /** How much the pages that have followed each other count, and when the last one came. */
  const read = new Map<string, { pages: number; at: number }>();

  return {
    /** How long to wait before the list's next page is requested. 0 if it needn't rest. */
    restLeftMs: rests.restLeftMs,

    /** Call this after each page. */
    notePage(list: string, entries: number, isLast: boolean): void {
      const now = nowMonotonic();
      const last = read.get(list);
      const isInRow = last !== undefined && now - last.at < FIRST_REST_MS;
      const pages = (isInRow ? last.pages : 0) + 1 / Math.min(Math.max(entries, 1), LONG_PAGE);
      const most = Math.max(mostSinglePages / 2 ** rests.timesRested(list), FEWEST_SINGLE_PAGES);
      read.delete(list);
      if (isLast) rests.forget(list);
      else if (pages < most) read.set(list, { pages, at: now });
      else rests.beginRest(list);
    },
  };
}
