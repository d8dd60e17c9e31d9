import type * as Phones from './share-sheet';
import { downloadFile, fileAt } from './storage/browser-files';

export const canShareFiles: typeof Phones.canShareFiles = async () => true;

export const shareFile: typeof Phones.shareFile = async (uri, { title, mimeType }) => {
  const file = fileAt(uri, mimeType);
  // On computers people want to save the file, and few systems have apps to share it with.
  const isDesk = matchMedia('(pointer: fine)').matches;
  if (isDesk || !navigator.canShare?.({ files: [file] })) return downloadFile(file);

  await navigator.share({ files: [file], title }).catch((error: Error) => {
    // An "AbortError" means that the user has closed the sheet. All other errors come from the
    // browser, which refuses some types of files, for example.
    if (error.name !== 'AbortError') downloadFile(file);
  });
};
