/**
 * The order in which the reactions of a message stand: first those that the message menu offers.
 * Written as the menu sends them, with or without a variation selector.
 */
export const REACTION_EMOJIS: readonly string[] = [
  '❤️',
  '👍',
  '👎',
  '🔥',
  '🥰',
  '👏',
  '😄',
  '😂',
  '😮',
  '😢',
  '😡',
  '🎉',
  '🙏',
  '👌',
  '💯',
  '🤔',
];
