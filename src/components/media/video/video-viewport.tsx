import { useRef, useState } from 'react';
import {
  type GestureResponderEvent,
  Pressable,
  StyleSheet,
  useWindowDimensions,
} from 'react-native';
import { usePageWidth } from '@/hooks/use-page-width';
import { useT } from '@/i18n/i18n';
import { type VideoPlayer, type VideoSize, VideoView } from '@/platform/media/video-player';
import { ZoomArea } from '@/platform/views/zoom-area';

/** A touch that moves further than this many points isn't a tap. */
const TAP_SLOP = 6;

interface Props {
  player: VideoPlayer;
  /** The video's own size, which may differ from that of the view. */
  size: VideoSize;
  onTap: () => void;
  onInteractionStart: (interaction: 'touch' | 'zoom') => void;
  onInteractionEnd: (interaction: 'touch' | 'zoom') => void;
  onZoomChange: (zoomed: boolean) => void;
  onFirstFrame?: () => void;
}

/** A video that fills the window and can be zoomed and moved. */
export function VideoViewport({ player, size, onTap, onFirstFrame, ...props }: Props) {
  const t = useT();
  const viewport = { width: usePageWidth(), height: useWindowDimensions().height };
  const [zoomed, setZoomed] = useState(false);
  const start = useRef({ x: 0, y: 0 });

  function press({ nativeEvent: { pageX, pageY } }: GestureResponderEvent): void {
    // A press by keyboard has no position, so it always counts as a tap.
    const isDrag = Math.hypot(pageX - start.current.x, pageY - start.current.y) > TAP_SLOP;
    if (!isDrag) onTap();
  }

  return (
    <ZoomArea
      active
      content={size}
      viewport={viewport}
      zoomed={zoomed}
      onGesture={(isMoving) =>
        isMoving ? props.onInteractionStart('zoom') : props.onInteractionEnd('zoom')
      }
      onZoomChange={(next) => {
        setZoomed(next);
        props.onZoomChange(next);
      }}
    >
      <Pressable
        role="button"
        aria-label={t('视频')}
        onPressIn={({ nativeEvent }) => {
          start.current = { x: nativeEvent.pageX, y: nativeEvent.pageY };
          props.onInteractionStart('touch');
        }}
        onPressOut={() => props.onInteractionEnd('touch')}
        onPress={press}
        style={StyleSheet.absoluteFill}
      >
        <VideoView player={player} onFirstFrame={onFirstFrame} style={StyleSheet.absoluteFill} />
      </Pressable>
    </ZoomArea>
  );
}
