import type { KeyboardEvent, MouseEvent } from 'react';
import { View } from 'react-native';
import type * as Phones from './menu-area';

export const MenuArea: typeof Phones.MenuArea = ({ onMenu, isPressable, ...view }) => {
  const onContextMenu = (event: MouseEvent) => {
    if (!onMenu || wantsBrowserMenu(event.target as Element) || isByFinger(event)) return;
    event.preventDefault();
    onMenu();
  };
  // Many keyboards have no menu key. What can be pressed keeps the event for itself later.
  const onKeyDownCapture = ({ key, target }: KeyboardEvent) => {
    if (key !== 'Enter' || isPressable || (target as Element).matches(CONTROLS)) return;
    onMenu?.();
  };
  return <View {...view} {...{ onContextMenu, onKeyDownCapture }} />;
};

/** Within the area, with a purpose of their own. */
const CONTROLS = 'a, button, [role="button"], [role="link"]';

/** For selected text and for links the browser's own menu has more to offer. */
const wantsBrowserMenu = (target: Element): boolean =>
  target.closest('a') !== null || getSelection()?.isCollapsed === false;

/** It presses long. */
const isByFinger = ({ nativeEvent }: MouseEvent): boolean =>
  (nativeEvent as PointerEvent).pointerType === 'touch';
