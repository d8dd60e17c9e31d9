import type { VideoTrackProps } from '@livekit/react-native';
import { lazy, Suspense } from 'react';
import { type StyleProp, StyleSheet, type ViewStyle } from 'react-native';
import type { SfuTrack } from './sfu-media.types';

export interface SfuVideoViewProps {
  track: SfuTrack;
  fit: 'cover' | 'contain';
  /** Views with a higher layer cover those with a lower one. */
  layer?: 0 | 1;
  /** Cuts the picture off at the edges of its container. Phones don't do this by themselves. */
  clipToContainer?: boolean;
  mirror?: boolean;
  style?: StyleProp<ViewStyle>;
}

/**
 * Loaded with the first video, so that call screens open without waiting for the package for calls.
 */
const VideoTrack = lazy(async () => ({
  default: (await import('@livekit/react-native')).VideoTrack,
}));

/** Draws the video of another participant or of this device's own camera. */
export function SfuVideoView(props: SfuVideoViewProps) {
  const { track, fit, layer = 0, clipToContainer, mirror, style } = props;
  // `VideoTrack` reads only these fields, although its type asks for more.
  const reference = { publication: { track, trackSid: track.sid } } as VideoTrackProps['trackRef'];

  return (
    <Suspense>
      <VideoTrack
        // The view may keep drawing its first track, so another track needs a new view.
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
