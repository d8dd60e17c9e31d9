/** A picture with its skin tone or variation selector, and the letters that name a region's flag. */
const PICTURE = String.raw`\p{Extended_Pictographic}[\uFE0E\uFE0F\p{Emoji_Modifier}]{0,2}(?:[\u{E0020}-\u{E007E}]{1,8}\u{E007F})?`;

/**
 * Matches one emoji, as part of a pattern with the flag "u". It describes how emoji are put
 * together and lists none, so it also matches those that are newer than this app. At most five
 * pictures are joined to one.
 */
export const EMOJI = String.raw`(?:${PICTURE}(?:\u200D${PICTURE}){0,4}|\p{Regional_Indicator}{2}|[#*0-9]\uFE0F?\u20E3)`;

const ONE_EMOJI = new RegExp(`^${EMOJI}$`, 'u');

export const isEmoji = (text: string): boolean => ONE_EMOJI.test(text);
