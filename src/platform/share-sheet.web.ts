import { fileBlob } from './file-system.web';
import type * as Phones from './share-sheet';

export const canShareFiles: typeof Phones.canShareFiles = async () => true;

export const shareFile: typeof Phones.shareFile = async (uri, { title, mimeType }) => {
  const name = decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1));
  const file = new File([fileBlob(uri)], name, { type: mimeType });
  if (!navigator.canShare?.({ files: [file] })) return download(file);

  await navigator.share({ files: [file], title }).catch((error: Error) => {
    // Somebody closed the sheet.
    if (error.name !== 'AbortError') throw error;
  });
};

function download(file: File): void {
  const link = document.createElement('a');
  link.href = URL.createObjectURL(file);
  link.download = file.name;
  link.click();
  // The browser reads the address only after the click.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
