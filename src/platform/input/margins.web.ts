import { pressCover } from './covered-page.web';

/** A wide window shows the app as a column in its middle. What is done beside it counts for the app. */
const isBeside = (target: EventTarget | null): boolean =>
  target === document.body || target === document.documentElement;

// A click between two windows also counts for the body, as after a long press that opened the second.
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

function scrollableAt(y: number): Element | null {
  let found = document.elementFromPoint(innerWidth / 2, y);
  while (found && !isScrollable(found)) found = found.parentElement;
  return found;
}

const isScrollable = (element: Element): boolean =>
  element.scrollHeight > element.clientHeight &&
  ['auto', 'scroll'].includes(getComputedStyle(element).overflowY);
