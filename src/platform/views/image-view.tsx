import { Image } from 'expo-image';
import type { ImageStyle, StyleProp } from 'react-native';
import { viewableAddress } from '@/platform/storage/viewable-address';

export interface ImageViewProps {
  /** A file, a web address or an address of the photo library. */
  uri: string;
  /** Default "cover". */
  fit?: 'cover' | 'contain';
  /** The file goes with its view, and no copy may stay on the device. */
  isFleeting?: boolean;
  style?: StyleProp<ImageStyle>;
  /** The picture's own size in pixels. */
  onLoad?: (size: { width: number; height: number }) => void;
  /** The picture is on the screen. */
  onDisplay?: () => void;
  onError?: () => void;
}

/** Keeps pictures in memory and on disk. Also shows the browser's files, which its `img` can't. */
export function ImageView(props: ImageViewProps) {
  const { uri, fit = 'cover', isFleeting = false, style, onLoad, ...events } = props;
  return (
    <Image
      cachePolicy={isFleeting ? 'memory' : 'memory-disk'}
      contentFit={fit}
      onLoad={({ source: { width, height } }) => onLoad?.({ width, height })}
      accessibilityLabel=""
      source={{ uri: viewableAddress(uri) }}
      style={style}
      {...events}
    />
  );
}
