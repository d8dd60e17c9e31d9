import { splitGraphemes } from '@/lib/graphemes';

/**
 * The maximum length of a text in characters as people see them, so that an emoji counts as one.
 */
export const MAX_CHAT_TEXT_GRAPHEMES = 20_000;

export function exceedsChatTextLimit(text: string): boolean {
  // Each visible character takes at least one unit of `length`, so most texts needn't be split to
  // be counted.
  if (text.length <= MAX_CHAT_TEXT_GRAPHEMES) return false;
  let count = 0;
  for (const _ of splitGraphemes(text)) {
    count += 1;
    if (count > MAX_CHAT_TEXT_GRAPHEMES) return true;
  }
  return false;
}
