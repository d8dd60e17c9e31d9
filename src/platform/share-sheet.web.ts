import type * as Phones from './share-sheet';
import { downloadFile, fileAt } from './storage/browser-files';

export const canShareFiles: typeof Phones.canShareFiles = async () => true;

export const shareFile: typeof Phones.shareFile = async (uri, { title, mimeType }) => {
  const file = fileAt(uri, mimeType);
  // At a desk people want the file, and few systems there have anything to share it with.
  const isDesk = matchMedia('(pointer: fine)').matches;
  if (isDesk || !navigator.canShare?.({ files: [file] })) return downloadFile(file);

  await navigator.share({ files: [file], title }).catch((error: Error) => {
    // Somebody closed the sheet. Any other refusal, such as of a kind of file, is the browser's.
    if (error.name !== 'AbortError') downloadFile(file);
  });
};
