import { useState } from 'react';
import { type ModalProps, Platform, StyleSheet, View, Modal as Window } from 'react-native';

interface Props extends Omit<ModalProps, 'onRequestClose'> {
  /** The system's back button, Escape, or the gesture of an iPhone's screen reader. */
  onRequestClose?: () => void;
}

/**
 * A window above all pages. While one fades out, an iPhone opens no other, and never makes up for it:
 * there each closes at once.
 */
export function Modal({ animationType, onShow, onDismiss, children, ...modal }: Props) {
  const [closesAtOnce, setClosesAtOnce] = useState(false);
  return (
    <Window
      {...modal}
      animationType={closesAtOnce ? 'none' : animationType}
      onShow={(event) => {
        setClosesAtOnce(Platform.OS === 'ios');
        onShow?.(event);
      }}
      onDismiss={() => {
        setClosesAtOnce(false);
        onDismiss?.();
      }}
    >
      {Platform.OS === 'ios' ? (
        // Collapsed, as views are that draw nothing, it would hear of no gesture.
        <View collapsable={false} onAccessibilityEscape={modal.onRequestClose} style={styles.fill}>
          {children}
        </View>
      ) : (
        children
      )}
    </Window>
  );
}

const styles = StyleSheet.create({ fill: { flex: 1 } });
