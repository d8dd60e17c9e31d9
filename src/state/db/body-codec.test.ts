import { expect, test } from 'vitest';
import { decodeBody, encodeBody } from './body-codec';

test.each([
  { what: 'plain text', text: '今天 "🙂"\n', stored: '今天 "🙂"\n' },
  { what: 'nothing', text: '', stored: '' },
  { what: 'a frame', text: 'a\0', stored: '\u0001"a\\u0000"' },
  { what: 'a text that looks stored', text: '\u0001"a"', stored: '\u0001"\\u0001\\"a\\""' },
])('gives back $what', ({ text, stored }) => {
  expect(encodeBody(text)).toBe(stored);
  expect(decodeBody(stored)).toBe(text);
});

test.each([null, undefined, '\u0001{', '\u0001{}'])('%j reads as no text', (stored) => {
  expect(decodeBody(stored)).toBe('');
});
