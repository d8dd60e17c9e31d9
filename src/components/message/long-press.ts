import { createContext } from 'react';

/**
 * What a long press on a message does. Links and similar parts inside the message catch all
 * touches, so they have to call this function themselves.
 */
export const MessageLongPress = createContext<(() => void) | undefined>(undefined);
