/**
 * The order in which a message's reactions are shown, beginning with those in the message menu.
 * Each emoji is spelled as the menu sends it, with or without a variation selector.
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
