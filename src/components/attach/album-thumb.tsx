import { useEffect, useState } from 'react';
import { type StyleProp, View, type ViewStyle } from 'react-native';
import { messageOf } from '@/lib/errors';
import { ImageView } from '@/platform/views/image-view';
import { resolveAlbumVideoCover } from '@/services/media/access/video-access';
import { C } from '@/theme/tokens';

const ATTEMPTS = 3;

/** Addresses of videos for which no cover could be made. There is no further attempt for them. */
const coverless = new Set<string>();

interface Props {
  uri: string;
  isVideo: boolean;
  modificationTime: number;
  style: StyleProp<ViewStyle>;
}

/** A small picture of a photo or video in the phone's library. */
export function AlbumThumb({ isVideo, ...props }: Props) {
  // The app makes the covers of videos. Only those in an iPhone's library are drawn by the system.
  if (isVideo && !props.uri.startsWith('ph://')) return <AlbumVideoThumb {...props} />;
  return <Cover uri={props.uri} style={props.style} />;
}

function AlbumVideoThumb({ uri, modificationTime, style }: Omit<Props, 'isVideo'>) {
  const [made, setMade] = useState<{ uri: string; cover?: string }>();

  useEffect(() => {
    if (coverless.has(uri)) return;
    const leaving = new AbortController();
    const { signal } = leaving;
    resolveAlbumVideoCover(uri, modificationTime, { attempts: ATTEMPTS, signal }).then(
      (cover) => {
        if (!signal.aborted) setMade({ uri, cover });
      },
      (error) => {
        if (signal.aborted) return;
        coverless.add(uri);
        setMade({ uri });
        const details = { attempts: ATTEMPTS, message: messageOf(error) };
        console.warn('[album] video thumbnail unavailable', details);
      },
    );
    return () => leaving.abort();
  }, [uri, modificationTime]);

  if (coverless.has(uri)) return null;
  if (made?.uri === uri && made.cover) return <Cover uri={made.cover} style={style} />;
  return <View style={[{ backgroundColor: C.black }, style]} />;
}

const Cover = ({ uri, style }: Pick<Props, 'uri' | 'style'>) => (
  <View style={[{ overflow: 'hidden' }, style]}>
    <ImageView uri={uri} style={{ height: '100%', width: '100%' }} />
  </View>
);
