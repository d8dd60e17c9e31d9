import { Image } from 'expo-image';
import type { ImageStyle, StyleProp } from 'react-native';
import { viewableAddress } from '@/platform/storage/viewable-address';

export interface ImageViewProps {
  /** The address of a file or of a picture in the photo library, or a "data:" address. */
  uri: string;
  /** "cover" by default. */
  fit?: 'cover' | 'contain';
  style?: StyleProp<ImageStyle>;
  /**
   * Gets the picture's size in pixels. On Android it can be smaller than the file's, but has the
   * same proportions.
   */
  onLoad?: (size: { width: number; height: number }) => void;
  /** Called when the picture is visible on the screen. */
  onDisplay?: () => void;
  onError?: () => void;
}

/**
 * Caches pictures only in memory. They are already on this device, and a copy on disk would still
 * exist after their message or identity was deleted. In browsers it also shows the app's own files,
 * which an `img` can't load by their address.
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
