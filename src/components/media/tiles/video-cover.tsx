import { useEffect, useState } from 'react';
import { StyleSheet } from 'react-native';
import { useSmallPicture } from '@/components/media/use-decrypted-media';
import { logFailure } from '@/lib/errors';
import { ImageView } from '@/platform/views/image-view';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { resolveVideoCover } from '@/services/media/access/video-access';

interface Props {
  /** The preview picture that was sent with the video. */
  thumbnail?: FrameMediaRef;
  /** The video's file. If it is given, its first frame is shown instead of `thumbnail`. */
  localUri?: string;
  contentFit?: 'contain' | 'cover';
}

/** Fills its parent with a still picture of the video. */
export function VideoCover({ thumbnail, localUri, contentFit = 'cover' }: Props) {
  const firstFrame = useFirstFrame(localUri);
  const sent = useSmallPicture(localUri ? undefined : thumbnail);
  const uri = localUri ? firstFrame : sent.uri;
  return (
    uri && (
      <ImageView
        uri={uri}
        fit={contentFit}
        onError={localUri ? undefined : sent.onError}
        style={StyleSheet.absoluteFill}
      />
    )
  );
}

function useFirstFrame(video?: string): string | undefined {
  const [made, setMade] = useState<{ video: string; cover: string }>();
  useEffect(() => {
    if (!video) return;
    const leaving = new AbortController();
    const { signal } = leaving;
    resolveVideoCover(video, { signal }).then(
      (cover) => signal.aborted || setMade({ video, cover }),
      (error) => signal.aborted || logFailure('[video] 生成第一帧封面失败:')(error),
    );
    return () => leaving.abort();
  }, [video]);
  return made?.video === video ? made?.cover : undefined;
}
