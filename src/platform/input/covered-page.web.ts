import type * as Phones from './covered-page';

const FOCUSABLE = 'a[href], button:enabled, input, textarea, [tabindex="0"]';
const MENU_ENTRY = '[role="menuitem"][tabindex="0"]';

/** The open dialogs, menus and pages that cover another page, newest last. */
const covers: HTMLElement[] = [];

/**
 * The element that had the focus before the current one. A dialog that takes the focus while it
 * opens gives it back to this element when it closes.
 */
let left: EventTarget | null = null;
let isKeyboardInUse = false;
/**
 * The element to which a closing menu or dialog returns the focus. If another one opens in the same
 * moment, it returns the focus to this element later.
 */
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
  // Moves the focus into the cover. Otherwise key presses would still reach the page below it.
  if (isInUse(place) && !layer.contains(document.activeElement)) goTo(cover);

  return () => {
    covers.splice(covers.indexOf(cover), 1);
    inherited = place;
    // Returns the focus a moment later, because the closing menu or dialog is still in the page
    // now, and the entry that was pressed in it may move the focus itself.
    queueMicrotask(() => {
      inherited = undefined;
      if (isInUse(place) && document.activeElement === document.body) goTo(place);
    });
  };
};

/** Closes the open menu or dialog, as a click beside it does. */
export const pressCover = (): void => topCover()?.click();

/**
 * The newest menu, dialog or covering page that is open and visible. Those of hidden screens don't
 * count.
 */
const topCover = (): HTMLElement | undefined =>
  covers.findLast((cover) => {
    const { x, y, width, height } = cover.getBoundingClientRect();
    return layerOf(cover).contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });

/**
 * Returns `cover` if it contains something to press or type in, otherwise its nearest ancestor that
 * does.
 */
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

/**
 * Whether this element gets the focus back when the dialog, menu or page above it closes. For
 * people who use a mouse, only text fields do.
 */
const isInUse = (place: HTMLElement | undefined): place is HTMLElement =>
  place !== undefined && (isKeyboardInUse || place.matches('input, textarea'));

const goTo = (place: HTMLElement): void => place.focus({ preventScroll: true });

/**
 * Makes the Tab key go from the last control in front to the first, instead of into the page
 * behind.
 */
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

/**
 * Makes the arrow keys go from one menu entry to the next. If no entry has the focus, they go to
 * the first or last.
 */
function goToEntry(event: KeyboardEvent, step: 1 | -1): void {
  const cover = topCover();
  const entries = cover ? [...layerOf(cover).querySelectorAll<HTMLElement>(MENU_ENTRY)] : [];
  if (entries.length === 0) return;
  event.preventDefault();
  const place = entries.indexOf(document.activeElement as HTMLElement);
  const next = place < 0 && step < 0 ? -1 : (place + step) % entries.length;
  entries.at(next)?.focus();
}
