import { StyleSheet } from 'react-native';
import { useDecryptedMedia } from '@/components/media/use-decrypted-media';
import { ImageView } from '@/platform/views/image-view';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';

interface Props {
  /** The picture that came with the video. */
  thumbnail?: FrameMediaRef;
  localUri?: string;
  contentFit?: 'contain' | 'cover';
}

/** Fills its parent with a picture of the video. */
export function VideoCover({ thumbnail, contentFit = 'cover' }: Props) {
  const { uri, onError } = useDecryptedMedia(thumbnail);
  return (
    uri && (
      <ImageView uri={uri} fit={contentFit} onError={onError} style={StyleSheet.absoluteFill} />
    )
  );
}
