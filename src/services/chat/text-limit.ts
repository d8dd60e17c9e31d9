import { splitGraphemes } from '@/lib/graphemes';

/** What a reader takes for one character each. */
export const MAX_CHAT_TEXT_GRAPHEMES = 20_000;

export function exceedsChatTextLimit(text: string): boolean {
  // Each takes a unit at least, so most texts needn't be split.
  if (text.length <= MAX_CHAT_TEXT_GRAPHEMES) return false;
  let count = 0;
  for (const _ of splitGraphemes(text)) {
    count += 1;
    if (count > MAX_CHAT_TEXT_GRAPHEMES) return true;
  }
  return false;
}
