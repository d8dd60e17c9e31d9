import type { VideoTrackProps } from '@livekit/react-native';
import { lazy, Suspense } from 'react';
import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import type { SfuTrack } from './sfu-media.types';

export interface SfuVideoViewProps {
  track: SfuTrack;
  fit: 'cover' | 'contain';
  /** Views of a higher layer cover the others. */
  layer?: 0 | 1;
  /** Cuts it off at its container, which phones don't do by themselves. */
  clipToContainer?: boolean;
  mirror?: boolean;
  style?: StyleProp<ViewStyle>;
}

/** A call without video does without the package's part that draws. */
const VideoTrack = lazy(async () => ({
  default: (await import('@livekit/react-native')).VideoTrack,
}));

/** Draws a participant's video, or a local track before it is sent. */
export function SfuVideoView(props: SfuVideoViewProps) {
  const { track, fit, layer = 0, clipToContainer, mirror, style } = props;
  // The view reads no more of a publication than this.
  const reference = { publication: { track, trackSid: track.sid } } as VideoTrackProps['trackRef'];

  return (
    <Suspense>
      <VideoTrack
        // It remembers the first track that it has drawn.
        key={track.sid ?? track.mediaStreamTrack.id}
        trackRef={reference}
        objectFit={fit}
        zOrder={layer}
        mirror={mirror}
        style={StyleSheet.flatten([style, clipToContainer && styles.clipped])}
      />
    </Suspense>
  );
}

const styles = StyleSheet.create({ clipped: { overflow: 'hidden' } });
