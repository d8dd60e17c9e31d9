import { expect, test } from 'vitest';
import { isEmojiPresentation, isExtendedPictographic, splitGraphemes } from './graphemes';

test.each([
  ['nothing', []],
  ['letters', ['群', 'a', 'é', 'b']],
  ['line ends', ['\r\n', '\n', '\r', 'a']],
  ['emoji', ['😀', '👍🏽', '❤️', '👨‍👩‍👧‍👦', '🏴󠁧󠁢󠁳󠁣󠁴󠁿', '1️⃣']],
  ['flags', ['🇨🇳', '🇫🇷', '🇩']],
  ['Korean jamo and syllables', ['한', '각', '가']],
  ['Hindi, Thai and Tamil', ['क्षि', 'นำ', 'கொ']],
  ['lone surrogates', ['\ud83d', '\u0301', 'a', '\udc00', '\u200d']],
])('%s', (_, clusters) => {
  expect([...splitGraphemes(clusters.join(''))]).toEqual(clusters);
});

test('reads no further than asked', () => {
  const clusters = splitGraphemes('ab'.repeat(5_000_000));
  expect([clusters.next().value, clusters.next().value]).toEqual(['a', 'b']);
});

test('emoji properties', () => {
  expect([0x1f600, 0x263a].map(isEmojiPresentation)).toEqual([true, false]);
  expect([0x1f600, 0x263a, 0x61].map(isExtendedPictographic)).toEqual([true, true, false]);
});
