import { goBackInAlert } from '@/platform/alert.web';
import type * as Phones from './back-button';
import { isBackGesture } from './back-gesture.web';
import { isOfInputMethod } from './input-method';

/**
 * A listener of `onBackButton`. In the browser, Escape and the back gesture call the newest one,
 * like the back button on phones. React Native's modal windows handle Escape themselves.
 */
interface Entry {
  onBack: () => void;
  isInFront: () => boolean;
  /** The modal window in which the listener was added. */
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

// Listens in the capture phase, because text fields stop the event before it bubbles up to the
// document.
document.addEventListener('keydown', onKeyDown, true);
document.addEventListener('keyup', onKeyUp, true);
// Older browsers have no `navigation`. Their back gesture leaves the screen even if a menu is open,
// instead of closing the menu.
window.navigation?.addEventListener('navigate', onNavigate);

function onKeyDown(event: KeyboardEvent): void {
  // Escape also ends the input of a Chinese word. Then nothing must close.
  if (event.key !== 'Escape' || isOfInputMethod(event)) return;
  isKeyTaken = isAlertOpen() || callNewest();
}

function onKeyUp(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || !isKeyTaken) return;
  isKeyTaken = false;
  // This press of Escape has already closed a menu, or belongs to an open alert. It must not close
  // the modal window behind it, too.
  event.stopPropagation();
}

function onNavigate(event: NavigateEvent): void {
  if (!isBackGesture(event) || !event.cancelable) return;
  const isAlert = isAlertOpen();
  if (!isAlert && !topWindow() && !newestHere()) return;

  event.preventDefault();
  // The app's listener runs only after the `navigate` event. If it navigated back during the event,
  // the browser would count the steps from the page to which the back gesture leads.
  setTimeout(() => (isAlert ? goBackInAlert() : callNewest() || closeWindow()));
}

function callNewest(): boolean {
  const newest = newestHere();
  newest?.onBack();
  return newest !== undefined;
}

/**
 * The newest listener of the top modal window. Without a modal window, that of the page in front.
 */
function newestHere(): Entry | undefined {
  const top = topWindow();
  return [...entries].findLast(
    ({ window, isInFront }) => (window?.isConnected ? window : undefined) === top && isInFront(),
  );
}

/** While an alert is open, Escape does nothing, and the back gesture at most presses a button of it. */
const isAlertOpen = (): boolean => document.querySelector('dialog[open]') !== null;

function closeWindow(): void {
  document.dispatchEvent(new KeyboardEvent('keyup', { key: 'Escape' }));
}

const topWindow = (): Element | undefined =>
  [...document.querySelectorAll('[aria-modal="true"]')].at(-1);
