import { expect, test } from 'vitest';
import {
  receivedDid,
  receivedId,
  receivedInteger,
  receivedMessageName,
  receivedText,
} from './received-values';

const ID = 'ab'.repeat(16);

/** Values that a malicious peer or server could send in any field. */
const HOSTILE: unknown[] = [
  ...[
    undefined,
    null,
    {},
    [],
    { toString: 1 },
    true,
    Number.NaN,
    -1,
    0.5,
    2 ** 53,
    Number.POSITIVE_INFINITY,
  ],
  ...['', 'toString', '__proto__', '-1', '1e9', '0x1', '9'.repeat(400), `${ID}!`],
];

test.each([
  { name: 'an id', read: receivedId, good: ID.toUpperCase(), value: ID },
  { name: 'a DID', read: receivedDid, good: ` DID:ZQ:${ID.toUpperCase()}`, value: `did:zq:${ID}` },
  { name: 'a number', read: receivedInteger, good: '12', value: 12 },
  { name: 'a message', read: receivedMessageName, good: `${ID}:12`, value: `${ID}:12` },
])('nothing but $name is taken for one', ({ read, good, value }) => {
  expect(read(good)).toBe(value);
  expect(HOSTILE.map((hostile) => read(hostile)).filter((found) => found !== undefined)).toEqual(
    [],
  );
});

test('numbers keep to their range, and texts to their length', () => {
  expect([4, 5, 7, 8].map((n) => receivedInteger(n, { least: 5, most: 7 }))).toEqual([
    ...[undefined, 5, 7, undefined],
  ]);
  expect(receivedText('long 😀', 6)).toBe('long ');
  expect([{}, 7, ''].map((text) => receivedText(text))).toEqual([undefined, undefined, undefined]);
});

test.each([
  ['of a private group', `${ID}${ID}:1`, true],
  ['beside another one with its number', `${ID}:1~${ID}${ID}`, true],
  ['about a call', 'call:0-_aZ', true],
  ['that isn’t sent', 'm1x2yz3-4', true],
  ['with an endless device', `${ID.repeat(9)}:1`, false],
  ['with an endless number', `${ID}:${'1'.repeat(99)}`, false],
  ['of an endless meeting', `call:${'a'.repeat(99)}`, false],
  ['with a line below it', `${ID}:1\n`, false],
])('the name of a message %s', (_, name, isKnown) => {
  expect(receivedMessageName(name)).toBe(isKnown ? name : undefined);
});
