import { createListRests } from './list-rests';

interface Page<Entry> {
  entries: readonly Entry[];
  /** Requests the next page. Empty or missing on the last one. */
  nextCursor?: string | undefined;
}

/**
 * Reads lists page by page. Callers delete what is missing in a list, so one that wasn't read to its
 * end is never returned: the error from `incomplete` is thrown, and the list has to rest.
 */
export function createListReader(incomplete: () => Error, mostPages = 100) {
  const rests = createListRests();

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
      rests.notePage(list, entries.length, !nextCursor);
      if (!nextCursor) return all;
      cursors.add(nextCursor);
    }
    rests.noteUnfinished(list);
    throw incomplete();
  };
}
