import { pressCover } from './covered-page.web';

/**
 * Whether a click or scroll was beside the app, which is a column in the middle of a wide window.
 * Such a click closes the open menu or dialog, and such a scroll moves the app's list.
 */
const isBeside = (target: EventTarget | null): boolean =>
  target === document.body || target === document.documentElement;

// Whether the current press began beside the app's column. The click's own target isn't enough: if
// a long press opens a modal window, the target is the body, even if the press began inside the
// column.
let hasBegunBeside = false;
document.addEventListener(
  'pointerdown',
  ({ target }) => {
    hasBegunBeside = isBeside(target);
  },
  true,
);

document.addEventListener('click', ({ target }) => {
  if (hasBegunBeside && isBeside(target)) pressCover();
});

document.addEventListener(
  'wheel',
  ({ target, clientY, deltaMode, deltaY }) => {
    if (!isBeside(target)) return;
    const lines = deltaMode === WheelEvent.DOM_DELTA_LINE ? LINE_H : 1;
    const list = scrollableAt(clientY) ?? scrollableAt(innerHeight / 2);
    list?.scrollBy(0, deltaY * lines);
  },
  { passive: true },
);

const LINE_H = 16;

const scrollableAt = (y: number): Element | null =>
  listAround(document.elementFromPoint(innerWidth / 2, y));

/** The innermost element around this one that scrolls up and down, if there is any. */
export function listAround(element: Element | null): Element | null {
  let found = element;
  while (found && !isScrollable(found)) found = found.parentElement;
  return found;
}

const isScrollable = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight &&
  ['auto', 'scroll'].includes(getComputedStyle(element).overflowY);
