import type { MouseEvent } from 'react';
import { View } from 'react-native';
import type * as Phones from './menu-area';

export const MenuArea: typeof Phones.MenuArea = ({ onMenu, ...view }) => {
  const open = (event: MouseEvent) => {
    if (!onMenu || wantsBrowserMenu(event.target as Element) || isByFinger(event)) return;
    event.preventDefault();
    onMenu();
  };
  return <View {...view} {...{ onContextMenu: open }} />;
};

/** For selected text and for links the browser's own menu has more to offer. */
const wantsBrowserMenu = (target: Element): boolean =>
  target.closest('a') !== null || getSelection()?.isCollapsed === false;

/** It presses long. */
const isByFinger = ({ nativeEvent }: MouseEvent): boolean =>
  (nativeEvent as PointerEvent).pointerType === 'touch';
