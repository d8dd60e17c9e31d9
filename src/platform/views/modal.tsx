import { useState } from 'react';
import { type ModalProps, Platform, Modal as Window } from 'react-native';

/**
 * A window above all pages. While one fades out, an iPhone opens no other, and never makes up for it:
 * there each closes at once.
 */
export function Modal({ animationType, onShow, onDismiss, ...modal }: ModalProps) {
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
    />
  );
}
