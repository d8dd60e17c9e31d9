import type * as Phones from './share-sheet';
import { downloadFile, fileAt } from './storage/browser-files';

export const canShareFiles: typeof Phones.canShareFiles = async () => true;

export const shareFile: typeof Phones.shareFile = async (uri, { title, mimeType }) => {
  const file = fileAt(uri, mimeType);
  if (!navigator.canShare?.({ files: [file] })) return downloadFile(file);

  await navigator.share({ files: [file], title }).catch((error: Error) => {
    // Somebody closed the sheet.
    if (error.name !== 'AbortError') throw error;
  });
};
