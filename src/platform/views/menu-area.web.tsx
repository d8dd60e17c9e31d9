import type { KeyboardEvent, MouseEvent } from 'react';
import { View } from 'react-native';
import type * as Phones from './menu-area';

export const MenuArea: typeof Phones.MenuArea = ({ onMenu, isPressable, ...view }) => {
  const onContextMenu = (event: MouseEvent) => {
    if (!onMenu || isElsewhere(event)) return;
    if (wantsBrowserMenu(event.target as Element) || isByFinger(event)) return;
    event.preventDefault();
    onMenu();
  };
  // Enter opens the menu, because many keyboards have no menu key. This listens in the capture
  // phase, as pressable elements stop the event.
  const onKeyDownCapture = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || isPressable || isElsewhere(event)) return;
    if (!(event.target as Element).matches(CONTROLS)) onMenu?.();
  };
  return <View {...view} {...{ onContextMenu, onKeyDownCapture }} />;
};

/**
 * Whether the event comes from a window that was opened from the area, such as a picture in full
 * size. React reports these events here, too, but the menu would open behind that window.
 */
const isElsewhere = ({ currentTarget, target }: MouseEvent | KeyboardEvent): boolean =>
  !currentTarget.contains(target as Element);

/** Elements within the area for which Enter has another purpose. */
const CONTROLS = 'a, button, [role="button"], [role="link"]';

/** The browser's own menu is more useful for links and selected text. */
const wantsBrowserMenu = (target: Element): boolean =>
  target.closest('a') !== null || getSelection()?.isCollapsed === false;

/** Whether a finger has caused the event. Touch screens open the menu by a long press instead. */
const isByFinger = ({ nativeEvent }: MouseEvent): boolean =>
  (nativeEvent as PointerEvent).pointerType === 'touch';
