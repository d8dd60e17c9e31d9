import type { ReactNode } from 'react';
import type { ImageSourcePropType } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { splitGraphemes } from '@/lib/graphemes';
import { EmojiPicture } from '@/platform/views/emoji-picture';
import { FLUENT_EMOJI_PICTURES } from './fluent-emoji-pictures';
import { FLUENT_EMOJIS } from './fluent-emojis';

if (FLUENT_EMOJI_PICTURES.length !== FLUENT_EMOJIS.length) {
  throw new Error('Fluent 表情清单与图片数量不一致');
}

/** Removes variation selectors, which some keyboards add to an emoji and others don't. */
const withoutSelectors = (glyph: string): string => glyph.replace(/[\uFE0E\uFE0F]/g, '');

const PICTURES = new Map(
  FLUENT_EMOJIS.map((emoji, index) => [withoutSelectors(emoji), FLUENT_EMOJI_PICTURES[index]]),
);

export const fluentEmojiSource = (glyph: string): ImageSourcePropType | undefined =>
  PICTURES.get(withoutSelectors(glyph));

interface Props {
  glyph: string;
  size: number;
}

/**
 * Draws an emoji as a picture, so that it looks the same on every phone. Emoji without a picture
 * are drawn as text.
 */
export function FluentEmoji({ glyph, size }: Props) {
  const source = fluentEmojiSource(glyph);
  if (!source) {
    return (
      <AppText raw style={{ fontSize: size, lineHeight: size * 1.2 }}>
        {glyph}
      </AppText>
    );
  }
  return <EmojiPicture source={source} emoji={glyph} size={size} testID="fluent-emoji" />;
}

const MAY_HAVE_PICTURES = /\p{Extended_Pictographic}/u;

/** Replaces the emoji in a text by pictures. The result goes into a text component. */
export function renderFluentEmojiText(text: string, size: number, keyPrefix: string): ReactNode {
  // Most messages have no emoji and end here. Splitting them into characters would cost more than
  // drawing them.
  if (text && !MAY_HAVE_PICTURES.test(text)) return text;

  const pieces: ReactNode[] = [];
  let run = '';
  let pictures = 0;
  for (const cluster of splitGraphemes(text)) {
    const source = fluentEmojiSource(cluster);
    if (!source) {
      run += cluster;
      continue;
    }
    if (run) pieces.push(run);
    run = '';
    pieces.push(
      <EmojiPicture
        key={`${keyPrefix}-${pictures++}`}
        source={source}
        emoji={cluster}
        size={size}
        // Lowers the picture to the middle of the Chinese characters beside it.
        sink={size * 0.175}
        testID="fluent-emoji-inline"
      />,
    );
  }
  if (run) pieces.push(run);
  return pieces.length === 1 ? pieces[0] : pieces;
}
