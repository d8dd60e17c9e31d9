import { createGrowingRests } from './growing-rests';

const FIRST_REST_MS = 10_000;
const LONGEST_REST_MS = 120_000;

interface Page<Entry> {
  entries: readonly Entry[];
  /** Requests the next page. Empty or missing on the last one. */
  nextCursor?: string | undefined;
}

/**
 * Reads lists page by page. Callers delete what is missing in a list, so one that wasn't read to its
 * end is never returned: the error from `incomplete` is thrown, and the list has to rest.
 *
 * Each attempt begins with the first page again. So each may read `mostPages`, however many others
 * were read before or are read at the same time: an honest list would otherwise never be whole.
 */
export function createListReader(incomplete: () => Error, mostPages = 100) {
  const rests = createGrowingRests<string>(FIRST_REST_MS, LONGEST_REST_MS);

  return async <Entry>(
    list: string,
    readPage: (cursor: string) => Promise<Page<Entry>>,
  ): Promise<Entry[]> => {
    const all: Entry[] = [];
    // The loop also runs for the cursors that it adds. One that comes again isn't new, and ends it.
    const cursors = new Set(['']);
    for (const cursor of cursors) {
      if (cursors.size > mostPages || rests.restLeftMs(list) > 0) break;
      const { entries, nextCursor } = await readPage(cursor);
      for (const entry of entries) all.push(entry);
      if (!nextCursor) {
        rests.forget(list);
        return all;
      }
      cursors.add(nextCursor);
    }
    if (rests.restLeftMs(list) === 0) rests.beginRest(list);
    throw incomplete();
  };
}
