import { canonicalDid } from '@/lib/did';

/** A DID that no other test file uses, because test files share the browser's storage. */
export const newDid = (lastDigit = '0') =>
  canonicalDid(`${crypto.randomUUID().slice(1)}${lastDigit}`);
