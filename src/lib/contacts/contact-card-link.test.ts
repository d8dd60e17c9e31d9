import { expect, test } from 'vitest';
import { canonicalDid } from '@/lib/did';
import { contactCardLink, scannedDid } from './contact-card-link';

const BODY = '0123456789abcdef0123456789abcdef';
const DID = canonicalDid(BODY);

test.each([
  [contactCardLink(DID), DID],
  [contactCardLink(DID).toUpperCase(), DID],
  [` pralwen://did/did:pralwen:${BODY}\n`, DID],
  [BODY.toUpperCase(), DID],
  [DID, DID],
  // DIDs with dashes occur only in stored records, never in QR codes.
  ['01234567-89ab-cdef-0123-456789abcdef', null],
  [`kelbo://group/${BODY}`, null],
  [`kelbo://did/${BODY}0`, null],
  ['', null],
])('%s is the card of %s', (code, did) => {
  expect(scannedDid(code)).toBe(did);
});
