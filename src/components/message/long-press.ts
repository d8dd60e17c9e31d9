import { createContext } from 'react';

/**
 * What a long press on a message does. Links and the like within the message take the finger for
 * themselves, and so have to pass it on.
 */
export const MessageLongPress = createContext<(() => void) | undefined>(undefined);
