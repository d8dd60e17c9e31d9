import { type Did, didHex, typedDid } from '@/lib/did';

const FORM = /^(?:kelbo|pralwen):\/\/did\/(.+)$/i;

/** What the QR code of a contact card says: "kelbo://did/" and 32 hex digits. */
export const contactCardLink = (did: Did): string => `kelbo://did/${didHex(did)}`;

/** The person whose card or bare DID was scanned. Null for all else. */
export function scannedDid(text: string): Did | null {
  const code = text.trim();
  return typedDid(FORM.exec(code)?.[1] ?? code);
}
