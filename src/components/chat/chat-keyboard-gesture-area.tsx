import { type ReactNode, useId } from 'react';
import { StyleSheet } from 'react-native';
import { KeyboardGestureArea } from '@/platform/input/keyboard-area';
import { ChatKeyboardInputId } from './chat-keyboard-ids';

interface Props {
  /** Of the composer. */
  height: number;
  bottomInset: number;
  enabled: boolean;
  children: ReactNode;
}

/** Where the keyboard of a conversation can be dragged down. It begins to move at the composer. */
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
