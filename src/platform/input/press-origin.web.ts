/**
 * A press belongs to what it began on, as on phones. Browsers give it to whatever lies under the
 * finger, or has the focus, at its end: a menu that opened meanwhile would take it for its own.
 */
let origin: EventTarget[] = [];
let place = { x: 0, y: 0, time: 0 };
/** Whether the press before this one has opened something where it was, be it a page or a menu. */
let isElsewhere = false;

/** Hands tremble. Whoever goes further has thought better of it. */
const TREMOR = 5;
/** Whatever is held for longer may have opened its menu. */
const HELD_MS = 300;
/** Two taps of one finger lie so close together. */
const FINGERTIP = 24;

const CONTROLS = 'a, button, input, textarea, [tabindex]';
const PRESSING_KEYS = ['Enter', ' '];

document.addEventListener(
  'pointerdown',
  (event) => {
    isElsewhere = pressedControl()?.contains(document.elementFromPoint(place.x, place.y)) === false;
    origin = isElsewhere && isSecondTap(event) ? [] : event.composedPath();
    place = { x: event.clientX, y: event.clientY, time: event.timeStamp };
  },
  true,
);

document.addEventListener(
  'click',
  (event) => {
    // Scripts and keys press without a finger.
    if (!event.isTrusted || event.detail === 0) return;
    const control = (event.target as Element).closest(CONTROLS);
    // The second half of a double click was meant for what the first one pressed, too.
    if (isElsewhere && event.detail > 1) return swallow(event);
    const slipped = slippedAway(event);
    if (slipped || (control && !origin.includes(control))) swallow(event);
    slipped?.click();
  },
  true,
);

// React Native hears of the end of a right click, but not of its beginning, and would warn.
document.addEventListener('mouseup', (event) => event.button > 0 && event.stopPropagation(), true);

// A held key goes on in what has the focus by then, and so does the second half of its first press.
document.addEventListener('keydown', onKey, true);
document.addEventListener('keypress', onKey, true);

function onKey(event: KeyboardEvent): void {
  if (!PRESSING_KEYS.includes(event.key)) return;
  if (event.type === 'keydown' && !event.repeat) origin = event.composedPath();
  else if (event.target && !origin.includes(event.target)) swallow(event);
}

/** Browsers count the clicks of a mouse, but not everywhere the taps of a finger. */
const isSecondTap = ({ pointerType, clientX, clientY, timeStamp }: PointerEvent): boolean =>
  pointerType === 'touch' &&
  timeStamp - place.time < HELD_MS &&
  Math.hypot(clientX - place.x, clientY - place.y) < FINGERTIP;

const pressedControl = (): HTMLElement | undefined =>
  origin.find((part): part is HTMLElement => part instanceof HTMLElement && part.matches(CONTROLS));

/**
 * A control that moved on below the pointer, as in a sheet that is still opening. The browser gives the
 * press to what holds both the control and whatever has come in its place.
 */
function slippedAway({ target, clientX, clientY, timeStamp }: MouseEvent): HTMLElement | undefined {
  const isStill = Math.hypot(clientX - place.x, clientY - place.y) < TREMOR;
  if (!isStill || timeStamp - place.time > HELD_MS || target === document.body) return undefined;
  const pressed = pressedControl();
  const isAround = pressed !== target && (target as Element).contains(pressed ?? null);
  return isAround ? pressed : undefined;
}

function swallow(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
