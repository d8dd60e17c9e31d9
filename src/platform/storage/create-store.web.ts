import * as KeyVal from 'idb-keyval';

/**
 * Opens a store in one of the browser's databases. Safari keeps a page that was left asleep, for its
 * back button, and a transaction that waits for an asleep page keeps every later page out of the
 * store. So each transaction ends by itself after the requests that `callback` makes at once; later
 * ones fail.
 */
export function createStore(database: string, name: string): KeyVal.UseStore {
  const store = KeyVal.createStore(database, name);
  // A browser may close a database at any time, and usually opens it again. But an iPhone that needs
  // memory may end the process that keeps the storage of a page in the background. From then on, the
  // page can open neither databases nor files, and each attempt gives this error.
  const onClose = () =>
    void store('readonly', () => {}).catch(({ name }) => name === 'UnknownError' && loadAnew());
  return (mode, callback) =>
    store(mode, (entries) => {
      entries.transaction.db.addEventListener('close', onClose);
      const result = callback(entries);
      entries.transaction.commit();
      return result;
    });
}

function loadAnew(): void {
  // Without a network, the browser would show an error in place of the app.
  if (navigator.onLine) location.reload();
  else addEventListener('online', loadAnew, { once: true });
}
