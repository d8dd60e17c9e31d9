/**
 * A press belongs to what it began on, as on phones. Browsers give it to whatever lies under the
 * finger, or has the focus, at its end: a menu that opened meanwhile would take it for its own.
 */
let origin: EventTarget[] = [];

const CONTROLS = 'a, button, input, textarea, [tabindex]';
const PRESSING_KEYS = ['Enter', ' '];

document.addEventListener(
  'pointerdown',
  (event) => {
    origin = event.composedPath();
  },
  true,
);

document.addEventListener(
  'click',
  (event) => {
    // Scripts and keys press without a finger.
    if (!event.isTrusted || event.detail === 0) return;
    const control = (event.target as Element).closest(CONTROLS);
    if (control && !origin.includes(control)) swallow(event);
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

function swallow(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
