import { StyleSheet, View } from 'react-native';

const MIN_THUMB = 18;
/** The gap above and below the track. */
const MARGIN = 3;

export interface ScrolledText {
  contentHeight: number;
  viewportHeight: number;
  scrollY: number;
}

/**
 * The size and place of the thumb. Null if the whole text is visible, or if the field can still
 * grow.
 */
export function scrollThumb(
  { contentHeight, viewportHeight, scrollY }: ScrolledText,
  maxFieldHeight: number,
) {
  const maxScroll = Math.max(0, contentHeight - viewportHeight);
  if (maxScroll <= 1 || viewportHeight < maxFieldHeight - 1) return null;
  const trackHeight = Math.max(0, viewportHeight - 2 * MARGIN);
  const length = Math.max(MIN_THUMB, (trackHeight * viewportHeight) / Math.max(contentHeight, 1));
  const top = ((trackHeight - length) * Math.min(scrollY, maxScroll)) / maxScroll;
  return { trackHeight, length: Math.min(length, trackHeight), top };
}

interface Props extends ScrolledText {
  maxFieldHeight: number;
}

/** A scroll bar for a long text in the message field. */
export function InputScrollTrack({ maxFieldHeight, ...text }: Props) {
  const thumb = scrollThumb(text, maxFieldHeight);
  if (!thumb) return null;
  return (
    <View style={[styles.track, { height: thumb.trackHeight }]} testID="chat-input-scroll-track">
      <View
        style={[styles.thumb, { height: thumb.length, top: thumb.top }]}
        testID="chat-input-scroll-thumb"
      />
    </View>
  );
}

const styles = StyleSheet.create({
  track: { pointerEvents: 'none', position: 'absolute', right: -5, top: MARGIN, width: 3 },
  thumb: {
    backgroundColor: 'rgba(154,163,175,0.65)',
    borderRadius: 2,
    position: 'absolute',
    width: 3,
  },
});
