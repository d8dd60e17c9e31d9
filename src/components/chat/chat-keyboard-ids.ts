import { createContext, useContext } from 'react';

/**
 * The prefix of native ids for views around the text field that must stay visible while the
 * keyboard is dragged down.
 */
export const CHAT_KEYBOARD_PROTECTED = 'chat-keyboard-protected';

/** The native id of the text field whose keyboard can be dragged down. */
export const ChatKeyboardInputId = createContext<string | undefined>(undefined);

export const useChatKeyboardInputId = (): string | undefined => useContext(ChatKeyboardInputId);
