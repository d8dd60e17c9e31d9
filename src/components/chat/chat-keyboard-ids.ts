import { createContext, useContext } from 'react';

/** The prefix of the native ids of the buttons and other views around the text field. */
export const CHAT_KEYBOARD_PROTECTED = 'chat-keyboard-protected';

/** The native id of the text field whose keyboard can be dragged down. */
export const ChatKeyboardInputId = createContext<string | undefined>(undefined);

export const useChatKeyboardInputId = (): string | undefined => useContext(ChatKeyboardInputId);
