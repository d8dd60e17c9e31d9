/** A DID that no other test file uses, because test files share the browser's storage. */
export const newDid = (lastDigit = '0') =>
  `did:zq:${crypto.randomUUID().replaceAll('-', '').slice(1)}${lastDigit}`;
