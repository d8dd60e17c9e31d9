import { createContext, useContext } from 'react';

/**
 * The prefix of native ids for buttons beside the text field. Dragging the keyboard down must not
 * hide them.
 */
export const CHAT_KEYBOARD_PROTECTED = 'chat-keyboard-protected';

/** The native id of the text field whose keyboard can be dragged down. */
export const ChatKeyboardInputId = createContext<string | undefined>(undefined);

export const useChatKeyboardInputId = (): string | undefined => useContext(ChatKeyboardInputId);
