import type * as Phones from './covered-page';

const FOCUSABLE = 'a[href], button:enabled, input, textarea, [tabindex="0"]';
const MENU_ENTRY = '[role="menuitem"][tabindex="0"]';

/** The newest last. */
const covers: HTMLElement[] = [];

/** Where the focus was before it came where it is. */
let left: EventTarget | null = null;
let isKeyboardInUse = false;
/** The place of a cover that closes now. One that opens in its stead inherits it. */
let inherited: HTMLElement | undefined;

document.addEventListener('focusin', ({ relatedTarget }) => {
  left = relatedTarget;
});
document.addEventListener('pointerdown', () => {
  isKeyboardInUse = false;
});
document.addEventListener(
  'keydown',
  (event) => {
    isKeyboardInUse = true;
    if (event.key === 'Tab') keepInFront(event);
    if (event.key === 'ArrowDown') goToEntry(event, 1);
    if (event.key === 'ArrowUp') goToEntry(event, -1);
  },
  true,
);

export const coverPage: typeof Phones.coverPage = (view) => {
  const cover = view as unknown as HTMLElement;
  const layer = layerOf(cover);
  const place = placeOutside(layer) ?? inherited;
  covers.push(cover);
  // The keyboard goes on from there, unless something inside has taken it already.
  if (isInUse(place) && !layer.contains(document.activeElement)) goTo(cover);

  return () => {
    covers.splice(covers.indexOf(cover), 1);
    inherited = place;
    // Later, as the cover still stands. One of its actions may also put the focus elsewhere.
    queueMicrotask(() => {
      inherited = undefined;
      if (isInUse(place) && document.activeElement === document.body) goTo(place);
    });
  };
};

/** The same as a press beside the open menu or dialog. */
export const pressCover = (): void => topCover()?.click();

/** The newest on which nothing else lies: screens further down the stack may have covers, too. */
const topCover = (): HTMLElement | undefined =>
  covers.findLast((cover) => {
    const { x, y, width, height } = cover.getBoundingClientRect();
    return layerOf(cover).contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });

/** What belongs to a cover: the smallest part of the page around it in which something can be done. */
function layerOf(cover: HTMLElement): HTMLElement {
  let layer = cover;
  while (layer.parentElement && !layer.querySelector(FOCUSABLE)) layer = layer.parentElement;
  return layer;
}

function placeOutside(layer: HTMLElement): HTMLElement | undefined {
  const { activeElement } = document;
  const place = layer.contains(activeElement) ? left : activeElement;
  return place instanceof HTMLElement && place !== document.body ? place : undefined;
}

/** Who uses a mouse has no place to lose, except in a text. */
const isInUse = (place: HTMLElement | undefined): place is HTMLElement =>
  place !== undefined && (isKeyboardInUse || place.matches('input, textarea'));

const goTo = (place: HTMLElement): void => place.focus({ preventScroll: true });

/** The Tab key leads from the last control in front to the first, not into the page behind. */
function keepInFront(event: KeyboardEvent): void {
  const cover = topCover();
  if (!cover) return;
  const controls = [...layerOf(cover).querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (control) => control.checkVisibility() && !control.closest('[aria-hidden="true"]'),
  );
  const [first, last] = event.shiftKey
    ? [controls.at(-1), controls[0]]
    : [controls[0], controls.at(-1)];
  const { activeElement } = document;
  if (activeElement !== last && controls.includes(activeElement as HTMLElement)) return;
  event.preventDefault();
  first?.focus();
}

/** In a menu the arrow keys lead from entry to entry, and from outside to the first or last. */
function goToEntry(event: KeyboardEvent, step: 1 | -1): void {
  const cover = topCover();
  const entries = cover ? [...layerOf(cover).querySelectorAll<HTMLElement>(MENU_ENTRY)] : [];
  if (entries.length === 0) return;
  event.preventDefault();
  const place = entries.indexOf(document.activeElement as HTMLElement);
  const next = place < 0 && step < 0 ? -1 : (place + step) % entries.length;
  entries.at(next)?.focus();
}
