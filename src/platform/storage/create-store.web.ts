import * as KeyVal from 'idb-keyval';

/**
 * Opens a store in one of the browser's databases. Safari keeps a page that was left asleep, for its
 * back button, and a transaction that waits for an asleep page keeps every later page out of the
 * store. So each transaction ends by itself after the requests that `callback` makes at once; later
 * ones fail.
 */
export function createStore(database: string, name: string): KeyVal.UseStore {
  const store = KeyVal.createStore(database, name);
  return (mode, callback) =>
    store(mode, (entries) => {
      const result = callback(entries);
      entries.transaction.commit();
      return result;
    });
}
