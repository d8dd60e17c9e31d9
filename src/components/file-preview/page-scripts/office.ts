import { documentBytes } from './page';
import { limitUnpackedSize } from './unpacked-size';

declare global {
  /** Comes with the page of an older file. */
  var LegacyConverter:
    | { convertLegacyToOoxml(bytes: Uint8Array): Promise<Uint8Array<ArrayBuffer>> }
    | undefined;
}

/** The document in today's format. */
export async function officeDocument(): Promise<Uint8Array<ArrayBuffer>> {
  const bytes = documentBytes();
  await limitUnpackedSize(bytes);
  return globalThis.LegacyConverter?.convertLegacyToOoxml(bytes) ?? bytes;
}

/** A sandboxed frame may still navigate itself: one tap would load the sender's site into it. */
export function disarmLinks(root: HTMLElement): void {
  for (const link of root.querySelectorAll('a')) link.removeAttribute('href');
}
