import { type Did, didHex, typedDid } from '@/lib/did';

const FORM = /^(?:kelbo|pralwen):\/\/did\/(.+)$/i;

/** The text in the QR code of a contact card: "kelbo://did/" and 32 hex digits. */
export const contactCardLink = (did: Did): string => `kelbo://did/${didHex(did)}`;

/**
 * The DID in the QR code of a contact card, or a scanned DID without a link. `null` for everything
 * else.
 */
export function scannedDid(text: string): Did | null {
  const code = text.trim();
  return typedDid(FORM.exec(code)?.[1] ?? code);
}
