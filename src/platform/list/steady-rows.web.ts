import { useLayoutEffect, useRef } from 'react';
import type * as Phones from './steady-rows';

export const useSteadyRows: typeof Phones.useSteadyRows = (list, ids, height) => {
  const before = useRef(ids);

  useLayoutEffect(() => {
    const box = list.current?.getScrollableNode() as HTMLElement;
    const isShorter = ids.length < before.current.length;
    // The browser keeps the place when rows are deleted. But when a visible row moves to the top,
    // it would scroll along.
    if (ids.length > 0) box.style.overflowAnchor = isShorter ? 'auto' : 'none';
    const first = Math.floor(box.scrollTop / height);
    // The visible row that has moved least only made way for others, and is the one to hold on to.
    const [move] = before.current
      .slice(first, first + box.clientHeight / height)
      .map((id, index) => ids.indexOf(id) - first - index)
      .sort((a, b) => Math.abs(a) - Math.abs(b));
    // At the top, whoever has written comes into view. Firefox scrolls on while scripts run, and
    // setting `scrollTop` would undo that.
    if (move && !isShorter && box.scrollTop > 0) box.scrollBy(0, move * height);
    before.current = ids;
  });
};
