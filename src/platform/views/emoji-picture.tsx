import type { ReactNode } from 'react';
import { Image, type ImageSourcePropType } from 'react-native';

export interface EmojiPictureProps {
  source: ImageSourcePropType;
  /** What it shows. Browsers copy and read it together with the text around it. */
  emoji: string;
  size: number;
  /** Inside a text component: how far it reaches below the line of the letters. */
  sink?: number;
  testID: string;
}

/** A small picture, of which a message may have hundreds. */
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
