import { fileBlob, NEUTRAL_TYPE } from './file-system.web';

interface FileChoice {
  accept?: string;
  multiple?: boolean;
  /** Makes phones open their camera instead of the file dialog. */
  camera?: boolean;
}

/** Opens the browser's file dialog. Resolves to an empty list if the user cancels. */
export async function chooseFiles({ accept = '', multiple = false, camera }: FileChoice) {
  // Without a recent click or key press, the browser opens no dialog and reports nothing.
  if (navigator.userActivation?.isActive === false) return [];

  const input = document.createElement('input');
  Object.assign(input, { type: 'file', accept, multiple, hidden: true });
  if (camera) input.capture = 'environment';
  document.body.append(input);
  try {
    return await new Promise<File[]>((resolve) => {
      input.onchange = () => resolve(Array.from(input.files ?? []));
      input.oncancel = () => resolve([]);
      input.click();
    });
  } finally {
    input.remove();
  }
}

export const fileAt = (uri: string, type?: string): File =>
  new File([fileBlob(uri)], decodeURIComponent(uri.slice(uri.lastIndexOf('/') + 1)), { type });

export function downloadFile(file: File): void {
  const link = document.createElement('a');
  // Browsers inside other apps often can't download, and open the address instead. The neutral type
  // keeps the file from running as a page of the app.
  link.href = URL.createObjectURL(file.slice(0, file.size, NEUTRAL_TYPE));
  link.download = file.name;
  link.click();
  // The browser reads the file only after the click, so the address has to stay valid for a while.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
