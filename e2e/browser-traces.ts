/**
 * Runs in the page. Returns what the browser stores for the app, by the place where it is stored.
 * Of cached files it returns only the addresses.
 */
export async function keptInBrowser(): Promise<Record<string, string>> {
  const kept: Record<string, string> = {
    localStorage: JSON.stringify(localStorage),
    sessionStorage: JSON.stringify(sessionStorage),
  };

  async function asText(value: unknown): Promise<string> {
    if (value instanceof Blob) return value.text();
    if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
      return new TextDecoder('latin1').decode(value);
    }
    if (typeof value !== 'object' || value === null) return String(value);
    return (await Promise.all(Object.values(value).map(asText))).join('\n');
  }

  const resultOf = <T>(request: IDBRequest<T>) =>
    new Promise<T>((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });

  for (const { name = '' } of await indexedDB.databases()) {
    const database = await resultOf(indexedDB.open(name));
    for (const storeName of database.objectStoreNames) {
      const store = database.transaction(storeName).objectStore(storeName);
      const [keys, values] = await Promise.all([
        resultOf(store.getAllKeys()),
        resultOf(store.getAll()),
      ]);
      for (const [index, key] of keys.entries()) {
        kept[`${name} ${key}`] = await asText(values[index]);
      }
    }
    database.close();
  }

  async function readFolder(folder: FileSystemDirectoryHandle, path: string): Promise<void> {
    for await (const [name, entry] of folder.entries()) {
      if (entry.kind === 'directory') await readFolder(entry, `${path}/${name}`);
      else kept[`${path}/${name}`] = await (await entry.getFile()).text();
    }
  }
  await readFolder(await navigator.storage.getDirectory(), 'disk');

  for (const name of await caches.keys()) {
    for (const { url } of await (await caches.open(name)).keys()) kept[`${name} ${url}`] = '';
  }
  return kept;
}
