import { isValidElement } from 'react';
import { Text } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { QUICK_REACTIONS } from '@/components/chat/msg-menu-sheet';
import { splitGraphemes } from '@/lib/graphemes';
import { REACTION_EMOJIS } from '@/services/chat/reaction-emojis';
import { fluentEmojiSource, renderFluentEmojiText } from './fluent-emoji';
import { FLUENT_EMOJIS } from './fluent-emojis';

const pieces = (text: string) =>
  [renderFluentEmojiText(text, 20, 'key')]
    .flat()
    .map((piece) => (isValidElement<{ emoji: string }>(piece) ? [piece.props.emoji] : piece));

test.each([
  ['你好', ['你好']],
  ['😂', [['😂']]],
  ['哈😂😂!', ['哈', ['😂'], ['😂'], '!']],
  ['❤ ❤️', [['❤'], ' ', ['❤️']]],
  ['👍🏽 👩‍👩‍👧 constructor', ['👍🏽 👩‍👩‍👧 constructor']],
  ['', []],
])('%j consists of texts and pictures', (text, expected) => {
  expect(pieces(text)).toEqual(expected);
});

test('screen readers find the emoji of a text', async () => {
  const { getByRole } = await render(<Text>{renderFluentEmojiText('哈😂', 20, 'key')}</Text>);
  expect(getByRole('img', { name: '😂' }).elements()).toHaveLength(1);
});

test('whatever can be picked has a picture that texts find', () => {
  expect(new Set(FLUENT_EMOJIS).size).toBe(200);
  expect(FLUENT_EMOJIS.filter((emoji) => [...splitGraphemes(emoji)].length > 1)).toEqual([]);
  expect(FLUENT_EMOJIS.filter((emoji) => typeof pieces(emoji)[0] === 'string')).toEqual([]);
  const offered = [...QUICK_REACTIONS, ...REACTION_EMOJIS];
  expect(offered.filter((emoji) => !FLUENT_EMOJIS.includes(emoji))).toEqual([]);
  expect(fluentEmojiSource('__proto__')).toBeUndefined();
});
