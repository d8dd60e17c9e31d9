import { expect, test } from 'vitest';
import { REACTION_EMOJIS } from '@/services/chat/reaction-emojis';
import { isEmoji } from './emoji';

test('an emoji is one picture, also one that is newer than this app', () => {
  const unassigned = '\u{1fae9}\u{1f3fd}\u200D\u{1faff}';
  const others = ['❤', '🧑🏽‍🤝‍🧑🏻', '👩🏿‍❤️‍💋‍👩🏻', '🏃🏽‍♀️‍➡️', '🏴󠁧󠁢󠁷󠁬󠁳󠁿', '🇰🇪', '#️⃣', '👁️‍🗨️', unassigned];
  expect([...REACTION_EMOJIS, ...others].filter((emoji) => !isEmoji(emoji))).toEqual([]);

  const texts = ['', 'a', '1', '€', '👍👍', '👍 ', '👍a', '\u200D', '\uFE0F', '👍\n'];
  const tagged = `🏴${String.fromCodePoint(...Array(40).fill(0xe0061), 0xe007f)}`;
  expect([...texts, tagged, Array(9).fill('👍').join('\u200D')].filter(isEmoji)).toEqual([]);
});
