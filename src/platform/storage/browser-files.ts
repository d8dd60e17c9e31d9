import { fileBlob, NEUTRAL_TYPE } from './file-system.web';

interface FileChoice {
  accept?: string;
  multiple?: boolean;
  /** Phones then open their camera. */
  camera?: boolean;
}

/** Opens the browser's file dialog. Nothing is chosen when it is cancelled. */
export async function chooseFiles({ accept = '', multiple = false, camera }: FileChoice) {
  // Without a recent click or key the browser opens no dialog, and never says so.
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
  // Where a browser can't download, as inside of other apps, it goes to the address instead.
  link.href = URL.createObjectURL(file.slice(0, file.size, NEUTRAL_TYPE));
  link.download = file.name;
  link.click();
  // The browser reads the address only after the click.
  setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
}
