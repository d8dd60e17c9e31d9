/**
 * The scroll bar that lies on top of the list that the mouse was on last. The browser's own bars would
 * take room from the page, and push it aside, so the page's styles hide them.
 */

import { listAround } from './margins.web';

const MIN_LENGTH = 24;

const bar = document.createElement('span');
bar.className = 'scroll-bar';
bar.ariaHidden = 'true';

let list: HTMLElement | undefined;
/** How far the list scrolls while the bar moves by one pixel. */
let pace = 0;
/**
 * Where the pointer that holds the bar was last, and the offset to which it has moved the list. If
 * the pointer has gone too far, this offset lies beyond the list's end. `length` is the list's.
 */
let hold = { pointer: 0, offset: 0, length: 0 };

const sizes = new ResizeObserver(followList);

document.addEventListener('pointerover', ({ target }) => {
  // Long text fields have bars of their own.
  if (target instanceof HTMLTextAreaElement || target === bar) return;
  const found = listAround(target as Element);
  if (!(found instanceof HTMLElement) || found === list) return;
  list = found;
  sizes.disconnect();
  list.after(bar);
  if (!needsBar(list)) return bar.remove();
  for (const element of [list, ...list.children]) sizes.observe(element);
  followList();
});

document.addEventListener(
  'scroll',
  ({ target }) => {
    if (target === list && bar.isConnected) followList();
  },
  true,
);

bar.addEventListener('pointerdown', ({ clientY, pointerId }) => {
  bar.setPointerCapture(pointerId);
  holdAt(clientY);
});
bar.addEventListener('pointermove', ({ clientY, pointerId }) => {
  if (!list || !bar.hasPointerCapture(pointerId)) return;
  // Older messages push the bar away from a pointer that has gone too far. The bar stays there: if it
  // came back, even older ones would load, and so on through the whole chat.
  if (list.scrollHeight !== hold.length) holdAt(hold.pointer);
  hold.offset += (clientY - hold.pointer) * pace;
  hold.pointer = clientY;
  list.scrollTop = hold.offset;
});
bar.addEventListener('wheel', ({ deltaY }) => list?.scrollBy(0, deltaY), { passive: true });
// Keeps the focus in the text field in which somebody is typing.
bar.addEventListener('mousedown', (event) => event.preventDefault());
// While a menu is open, some browsers don't tell that the bar has been let go.
bar.addEventListener('contextmenu', (event) => event.preventDefault());

function holdAt(pointer: number): void {
  if (list) hold = { pointer, offset: list.scrollTop, length: list.scrollHeight };
}

/**
 * Whether the page's styles hide the list's bar. React Native hides the bars of some lists on all
 * devices, and those need none here. It does so by a class, which has the same effect on any element.
 */
function needsBar(list: Element): boolean {
  const isHidden = (element: Element) => getComputedStyle(element).scrollbarWidth === 'none';
  bar.className = list.className;
  const needs = isHidden(list) && !isHidden(bar);
  bar.className = 'scroll-bar';
  return needs;
}

function followList(): void {
  if (!list) return;
  const way = list.scrollHeight - list.clientHeight;
  // Browsers report no heights once a search has taken the list away, and while another page covers it.
  bar.style.visibility = way > 0 ? 'visible' : 'hidden';
  if (way <= 0) return;
  const style = getComputedStyle(list);
  // A chat's text field covers the lower end of its list.
  const height = list.offsetHeight - Number.parseFloat(style.getPropertyValue('--covered') || '0');
  const length = Math.max(MIN_LENGTH, height ** 2 / (height + way));
  pace = way / (height - length);
  // A chat counts from its lower end. Safari lets people pull a list beyond its ends.
  const offset = list.scrollTop + (style.flexDirection === 'column-reverse' ? way : 0);
  Object.assign(bar.style, {
    height: `${length}px`,
    left: `${list.offsetLeft + list.offsetWidth}px`,
    top: `${list.offsetTop + Math.min(Math.max(offset, 0), way) / pace}px`,
  });
}
