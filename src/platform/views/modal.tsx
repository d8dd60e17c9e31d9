import { useState } from 'react';
import { type ModalProps, Platform, StyleSheet, View, Modal as Window } from 'react-native';

interface Props extends Omit<ModalProps, 'onRequestClose'> {
  /**
   * Called for the system's back button, Escape, or the closing gesture of an iPhone's screen
   * reader.
   */
  onRequestClose?: () => void;
}

/**
 * A window above all pages. An iPhone can't open a window while another one fades out, and doesn't
 * open it later either. So on iPhones windows close without an animation.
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
        // React Native removes views that draw nothing. Without `collapsable` this one wouldn't get
        // the screen reader's closing gesture.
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
