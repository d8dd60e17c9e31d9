import { Image } from 'expo-image';
import type { ImageStyle, StyleProp } from 'react-native';
import { viewableAddress } from '@/platform/storage/viewable-address';

export interface ImageViewProps {
  /** A file, or an address of the photo library. */
  uri: string;
  /** Default "cover". */
  fit?: 'cover' | 'contain';
  style?: StyleProp<ImageStyle>;
  /** The picture's own size in pixels. */
  onLoad?: (size: { width: number; height: number }) => void;
  /** The picture is on the screen. */
  onDisplay?: () => void;
  onError?: () => void;
}

/**
 * Keeps pictures in memory only: they lie on this device already, and a copy on disk would outlast
 * deleted messages and identities. Also shows the browser's files, which its `img` can't.
 */
export function ImageView({ uri, fit = 'cover', style, onLoad, ...events }: ImageViewProps) {
  return (
    <Image
      cachePolicy="memory"
      contentFit={fit}
      onLoad={({ source: { width, height } }) => onLoad?.({ width, height })}
      accessibilityLabel=""
      source={{ uri: viewableAddress(uri) }}
      style={style}
      {...events}
    />
  );
}
