import { type ComponentPropsWithRef, useEffect, useRef } from 'react';
import { Platform, StyleSheet, View } from 'react-native';
import { useT } from '@/i18n/i18n';
import { leadReaderTo } from '@/platform/screen-reader';

interface Props extends ComponentPropsWithRef<typeof View> {
  /** What a phone's screen reader says first, such as the question or the menu's name. */
  opening: string;
  /**
   * Called when the user of an iPhone's screen reader makes the gesture for closing. Leave it out
   * for a layer that closes by itself.
   */
  onClose?: () => void;
}

/**
 * A menu or question that is drawn on its page rather than in a window of its own. On phones the
 * screen reader moves to it when it appears; in browsers `useCover` moves the keyboard focus.
 */
export const PageLayer = ({ opening, onClose, children, ...layer }: Props) => (
  <View accessibilityViewIsModal onAccessibilityEscape={onClose} {...layer}>
    {Platform.OS !== 'web' && <Opening text={opening} />}
    {children}
  </View>
);

function Opening({ text }: { text: string }) {
  const t = useT();
  const place = useRef<View>(null);
  useEffect(() => (place.current ? leadReaderTo(place.current) : undefined), []);
  return <View ref={place} accessible aria-label={t(text)} style={styles.opening} />;
}

const styles = StyleSheet.create({
  opening: { height: 1, left: 0, pointerEvents: 'none', position: 'absolute', right: 0, top: 0 },
});
