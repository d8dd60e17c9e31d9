import './back-button.web';
import { indexHere, isBackGesture } from './back-gesture.web';

/**
 * A page can cancel the browser's back gesture only if it leads to another place within the page,
 * not to another site. So the user's first click or key press puts a copy of the app's first place,
 * the "doorstep", below it in the browser's history:
 *
 *   other site ← doorstep ← first place ← …
 *
 * The back gesture can then close an open menu on the first place, too. If nothing is open, the
 * app skips the doorstep and leads to the other site.
 */
const MARK = { isDoorstep: true };

/**
 * Without an earlier page in the tab, back gestures lead nowhere, so the app needs no extra entry
 * (a "doorstep") in the browser's history.
 */
const hasWayOut = history.length > 1;
/**
 * Whether the app has tried to go back to the site that was open before it. If that failed, the
 * next back gesture is left to the browser.
 */
let isLeaving = false;

// Older browsers have no `navigation`, and their back gesture can't be cancelled.
if (window.navigation) {
  document.addEventListener('pointerup', onPress, true);
  document.addEventListener('keydown', onPress, true);
  window.navigation.addEventListener('navigate', leadPast);
}

function onPress(): void {
  isLeaving = false;
  const below = entryAt(indexHere() - 1);
  if (below ? below.sameDocument : !hasWayOut) return;
  window.navigation.updateCurrentEntry({ state: MARK });
  history.pushState(history.state, '');
}

function leadPast(event: NavigateEvent): void {
  const { index } = event.destination;
  // `back-button.web` listens first. If the back gesture has closed a menu, the event is already
  // cancelled.
  if (!isBackGesture(event) || !isDoorstep(index) || !event.cancelable || event.defaultPrevented)
    return;
  if (isLeaving) return;

  isLeaving = true;
  event.preventDefault();
  let lowest = index;
  // Each reload of the page may add another doorstep, a copy of the app's first place in the
  // browser's history. All of them are skipped.
  while (isDoorstep(lowest - 1)) lowest -= 1;
  const steps = lowest - 1 - indexHere();
  setTimeout(() => history.go(steps));
}

const entryAt = (index: number): NavigationHistoryEntry | undefined =>
  window.navigation.entries()[index];

const isDoorstep = (index: number): boolean =>
  (entryAt(index)?.getState() as typeof MARK | undefined)?.isDoorstep === true;
