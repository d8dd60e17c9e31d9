/**
 * The elements on which the current press began. Only these may react to it, as in the phone apps.
 * Browsers pass its end to what is then under the finger or has the focus, so a menu that has just
 * opened would react.
 */
let origin: EventTarget[] = [];
let place = { x: 0, y: 0, time: 0 };
/**
 * Whether the previously pressed control was covered or gone when the current press began, for
 * example because it had opened a menu.
 */
let isElsewhere = false;

/**
 * In pixels. A control that moves away during a press is still pressed, unless the finger has moved
 * at least this far: then the user may have changed their mind.
 */
const TREMOR = 5;
/**
 * In milliseconds. A longer press may have opened a menu, and a later tap isn't the second of a
 * double tap.
 */
const HELD_MS = 300;
/** The two taps of a double tap are less than this many pixels apart. */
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
    // A click must end on the element where its press began. Scripts and keys click without a
    // press.
    if (!event.isTrusted || event.detail === 0) return;
    const control = (event.target as Element).closest(CONTROLS);
    // The second click of a double click was meant for what the first one pressed.
    if (isElsewhere && event.detail > 1) return swallow(event);
    const slipped = slippedAway(event);
    if (slipped || (control && !origin.includes(control))) swallow(event);
    slipped?.click();
  },
  true,
);

// React Native sees the end of a right click, but not its beginning, and would log a warning.
document.addEventListener('mouseup', (event) => event.button > 0 && event.stopPropagation(), true);

// Stops the rest of a key press that has moved the focus, or it would press the newly focused
// element too.
document.addEventListener('keydown', onKey, true);
document.addEventListener('keypress', onKey, true);

function onKey(event: KeyboardEvent): void {
  if (!PRESSING_KEYS.includes(event.key)) return;
  if (event.type === 'keydown' && !event.repeat) origin = event.composedPath();
  else if (event.target && !origin.includes(event.target)) swallow(event);
}

/**
 * Whether this is the second tap of a double tap. Browsers count the clicks of a mouse in `detail`,
 * but some don't count taps.
 */
const isSecondTap = ({ pointerType, clientX, clientY, timeStamp }: PointerEvent): boolean =>
  pointerType === 'touch' &&
  timeStamp - place.time < HELD_MS &&
  Math.hypot(clientX - place.x, clientY - place.y) < FINGERTIP;

const pressedControl = (): HTMLElement | undefined =>
  origin.find((part): part is HTMLElement => part instanceof HTMLElement && part.matches(CONTROLS));

/**
 * The pressed control, if it has moved away from under the pointer, as in a sheet that is still
 * opening. The browser then sends the click to the element around the control.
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
