import { documentBytes } from './page';
import { limitUnpackedSize } from './unpacked-size';

declare global {
  /**
   * Converts a document of an older format. Only the pages for such formats contain this script.
   */
  var LegacyConverter:
    | { convertLegacyToOoxml(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> }
    | undefined;
}

/** The document, converted to the current format if it is older. */
export async function officeDocument(): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = documentBytes();
  await limitUnpackedSize(bytes);
  return globalThis.LegacyConverter?.convertLegacyToOoxml(bytes) ?? bytes;
}

/**
 * Removes the targets of all links. The page's policy doesn't stop a frame from navigating, so a
 * tap would load the sender's website.
 */
export function disarmLinks(root: HTMLElement): void {
  for (const link of root.querySelectorAll('a')) link.removeAttribute('href');
}
