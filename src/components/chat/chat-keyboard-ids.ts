import { createContext, useContext } from 'react';

/** Begins the native ids of the controls beside the text field, which a drag must not hide. */
export const CHAT_KEYBOARD_PROTECTED = 'chat-keyboard-protected';

/** The native id of the text field whose keyboard can be dragged away. */
export const ChatKeyboardInputId = createContext<string | undefined>(undefined);

export const useChatKeyboardInputId = (): string | undefined => useContext(ChatKeyboardInputId);
