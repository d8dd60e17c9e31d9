/** Test files share a browser's storage, so each file has its own people. */
export const newDid = (lastDigit = '0') =>
  `did:zq:${crypto.randomUUID().replaceAll('-', '').slice(1)}${lastDigit}`;
