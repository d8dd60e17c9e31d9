import { pause } from '@/lib/wait';
import { lostWorkers } from '@/platform/lost-workers.web';
import { askToReload, isGone, isPageOld, watchForRenewal } from './renewed-app.web';

const RETRY_MS = 3000;

/** `import()` uses this function to fetch a file. */
const bundler = globalThis as unknown as { __loadBundleAsync(path: string): Promise<void> };
const fetchFile = bundler.__loadBundleAsync;

// Makes `import()` wait for a connection if a file can't be fetched, instead of rejecting. If the
// app was updated after this page was opened, the page's files are gone, and only reloading helps.
if (!__DEV__) {
  bundler.__loadBundleAsync = async (path) => {
    for (;;) {
      try {
        return await fetchFile(path);
      } catch (error) {
        console.warn('[late-files] not fetched:', path, error);
      }
      if (await isGone(path)) return askToReload();
      await pause(RETRY_MS);
    }
  };

  // The browser itself fetches the files of workers, so `import()` doesn't notice if one is
  // missing.
  lostWorkers.add(() => void isPageOld().then((isOld) => isOld && askToReload()));
  void watchForRenewal();
}
