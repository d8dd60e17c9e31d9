import type { ViewProps } from 'react-native';

/** Props that open a menu where a mouse or a keyboard asks for one. Phones have the long press. */
export const useContextMenu = (_open?: () => void): ViewProps => ({});
