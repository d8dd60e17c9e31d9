import { pause } from '@/lib/wait';
import { lostWorkers } from '@/platform/lost-workers.web';
import { askToReload, isGone, isPageOld, watchForRenewal } from './renewed-app.web';

const RETRY_MS = 3000;

/** The way in which `import()` fetches a file. */
const bundler = globalThis as unknown as { __loadBundleAsync(path: string): Promise<void> };
const fetchFile = bundler.__loadBundleAsync;

// `import()` never fails for a missing file: without a connection it waits for one. If the app was
// renewed since this page was opened, the page's files are gone, which only loading it again mends.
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

  // Workers are fetched by the browser itself.
  lostWorkers.add(() => void isPageOld().then((isOld) => isOld && askToReload()));
  void watchForRenewal();
}
