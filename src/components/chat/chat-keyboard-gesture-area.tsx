import { type ReactNode, useId } from 'react';
import { StyleSheet } from 'react-native';
import { KeyboardGestureArea } from '@/platform/input/keyboard-area';
import { ChatKeyboardInputId } from './chat-keyboard-ids';

interface Props {
  /** The height of the composer. */
  height: number;
  bottomInset: number;
  enabled: boolean;
  children: ReactNode;
}

/**
 * The area in which the keyboard can be dragged down. The keyboard moves once the finger has
 * reached the composer.
 */
export function ChatKeyboardGestureArea({ height, bottomInset, enabled, children }: Props) {
  const inputId = `chat-keyboard-${useId()}`;
  return (
    <KeyboardGestureArea
      enabled={enabled}
      inputId={inputId}
      offset={enabled ? Math.max(0, height - bottomInset) : 0}
      style={styles.area}
    >
      <ChatKeyboardInputId value={inputId}>{children}</ChatKeyboardInputId>
    </KeyboardGestureArea>
  );
}

const styles = StyleSheet.create({ area: { flex: 1 } });
