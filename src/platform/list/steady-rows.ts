import type { RefObject } from 'react';

/**
 * In browsers, keeps the visible rows of a list in their place when others move past them, such as
 * the chat of somebody who has written. `_height` is the height of a row in pixels. Does nothing on
 * phones.
 */
export function useSteadyRows(
  _list: RefObject<{ getScrollableNode(): unknown } | null>,
  _ids: readonly string[],
  _height: number,
): void {}
