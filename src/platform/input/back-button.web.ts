import type * as Phones from './back-button';
import { isOfInputMethod } from './input-method';

/**
 * Escape and the browser's way back do what the back button does on phones: they close what was
 * opened last. A modal window of React Native listens to Escape by itself.
 */
interface Entry {
  onBack: () => void;
  isInFront: () => boolean;
  /** The modal window in which it was opened. */
  window: Element | undefined;
}

const entries = new Set<Entry>();
let isKeyTaken = false;

export const onBackButton: typeof Phones.onBackButton = (onBack, isInFront) => {
  const entry = { onBack, isInFront, window: topWindow() };
  entries.add(entry);
  return () => {
    entries.delete(entry);
  };
};

// Text fields keep their keys from whoever listens later.
document.addEventListener('keydown', onKeyDown, true);
document.addEventListener('keyup', onKeyUp, true);
// Older browsers can't be held back: there the way back leaves the screen.
window.navigation?.addEventListener('navigate', onNavigate);

function onKeyDown(event: KeyboardEvent): void {
  // Escape also ends the input of a Chinese word.
  if (event.key !== 'Escape' || isOfInputMethod(event)) return;
  isKeyTaken = isAlertOpen() || callNewest();
}

function onKeyUp(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !isKeyTaken) return;
  isKeyTaken = false;
  // It would close the window around what it has just closed.
  event.stopPropagation();
}

function onNavigate(event: NavigateEvent): void {
  const isBack =
    event.navigationType === 'traverse' &&
    event.destination.index < (window.navigation.currentEntry?.index ?? 0);
  // What the app does by itself isn't held back.
  if (!isBack || !event.userInitiated || !event.cancelable) return;
  const isAlert = isAlertOpen();
  if (!isAlert && !topWindow() && !newestHere()) return;

  event.preventDefault();
  // Later, as a listener may go back itself: now the browser would count from where it was going.
  if (!isAlert) setTimeout(() => callNewest() || closeWindow());
}

function callNewest(): boolean {
  const newest = newestHere();
  newest?.onBack();
  return newest !== undefined;
}

/** Of the modal window on top, or else of the page in front. */
function newestHere(): Entry | undefined {
  const top = topWindow();
  return [...entries].findLast(
    ({ window, isInFront }) => (window?.isConnected ? window : undefined) === top && isInFront(),
  );
}

/** Only its buttons close it, and whatever lies behind it waits. */
const isAlertOpen = (): boolean => document.querySelector('dialog[open]') !== null;

function closeWindow(): void {
  document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }));
}

const topWindow = (): Element | undefined =>
  [...document.querySelectorAll('[aria-modal="true"]')].at(-1);
