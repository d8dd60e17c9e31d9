/**
 * The scroll bar that lies on top of the list that the mouse was on last. The browser's own bars would
 * take room from the page, and push it aside, so the page's styles hide them.
 */

import { listAround } from './margins.web';

const bar = document.createElement('span');
/** The bar's content. It is as long as the list's, so that both scroll equally far. */
const length = bar.appendChild(document.createElement('span'));
bar.className = 'scroll-bar';
bar.ariaHidden = 'true';
// Keeps the Tab key from stopping at the bar.
bar.tabIndex = -1;
Object.assign(length.style, { flex: 'none', width: '1px' });
// Keeps the focus in the text field in which somebody is typing.
bar.addEventListener('mousedown', (event) => event.preventDefault());

let list: HTMLElement | undefined;
/** Where the list begins, seen from its upper end: a chat begins at its lower end. */
let start = 0;
/** Where both the list and the bar were last. The one that is elsewhere has been moved since. */
let offset = Number.NaN;

const sizes = new ResizeObserver(followList);

document.addEventListener('pointerover', ({ target }) => {
  // Long text fields have bars of their own.
  if (target instanceof HTMLTextAreaElement || bar.contains(target as Element)) return;
  const found = listAround(target as Element);
  if (!(found instanceof HTMLElement) || found === list) return;
  list = found;
  sizes.disconnect();
  list.after(bar);
  if (!needsBar(list)) return bar.remove();
  for (const element of [list, ...list.children]) sizes.observe(element);
  offset = Number.NaN;
  followList();
});

document.addEventListener(
  'scroll',
  ({ target }) => {
    if (target === list && bar.isConnected) followList();
    if (target !== bar || bar.scrollTop === offset || !list) return;
    list.scrollTop = bar.scrollTop - start;
    offset = list.scrollTop + start;
  },
  true,
);

/**
 * Whether the page's styles hide the list's bar. React Native hides the bars of some lists on all
 * devices, and those need none here. It does so by a class, which has the same effect on any element.
 */
function needsBar(list: Element): boolean {
  const isHidden = (element: Element) => getComputedStyle(element).scrollbarWidth === 'none';
  length.className = list.className;
  const needs = isHidden(list) && !isHidden(length);
  length.className = '';
  return needs;
}

function followList(): void {
  // While another page covers the list, browsers report no heights and offsets.
  if (!list?.offsetHeight) return;
  const style = getComputedStyle(list);
  // A chat's text field covers the lower end of its list.
  const height = list.offsetHeight - Number.parseFloat(style.getPropertyValue('--covered') || '0');
  const way = list.scrollHeight - list.clientHeight;
  Object.assign(bar.style, {
    height: `${height}px`,
    left: `${list.offsetLeft + list.offsetWidth}px`,
    top: `${list.offsetTop}px`,
    visibility: way > 0 ? 'visible' : 'hidden',
  });
  length.style.height = `${height + way}px`;
  start = style.flexDirection === 'column-reverse' ? way : 0;
  if (list.scrollTop + start === offset) return;
  bar.scrollTop = list.scrollTop + start;
  offset = bar.scrollTop;
}
