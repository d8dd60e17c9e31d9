import type { MouseEvent } from 'react';
import type * as Phones from './context-menu';

export const useContextMenu: typeof Phones.useContextMenu = (open) =>
  // React Native doesn't know it, but its views for the web pass it on.
  ({
    onContextMenu(event: MouseEvent<HTMLElement>) {
      // A link and a selected text have the browser's own menu, and a finger presses long.
      const isOnLink = (event.target as HTMLElement).closest('a') !== null;
      const isByFinger = (event.nativeEvent as PointerEvent).pointerType === 'touch';
      if (!open || isOnLink || isByFinger || getSelection()?.toString()) return;
      event.preventDefault();
      open();
    },
  }) as object;
