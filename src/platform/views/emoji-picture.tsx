import type { ReactNode } from 'react';
import { Image, type ImageSourcePropType } from 'react-native';

export interface EmojiPictureProps {
  source: ImageSourcePropType;
  /** The emoji as text. Browsers copy it and read it aloud together with the text around it. */
  emoji: string;
  size: number;
  /** For a picture within a text: how far it reaches below the baseline. */
  sink?: number;
  testID: string;
}

/** Kept simple, because a message may contain hundreds of these. */
export function EmojiPicture({ source, size, sink = 0, testID }: EmojiPictureProps): ReactNode {
  return (
    <Image
      accessible={false}
      aria-hidden
      resizeMode="contain"
      source={source}
      style={{ height: size, transform: [{ translateY: sink }], width: size }}
      testID={testID}
    />
  );
}
