import './back-button.web';

/**
 * Browsers only let a page hold back the way to another place within it, not the one out of it. So
 * with the first press, the app's first place gets a copy of itself below:
 *
 *   other site ← doorstep ← first place ← …
 *
 * An open menu there closes like everywhere else, and who wants to leave is led past the copy.
 */
const MARK = { isDoorstep: true };

/** In a new tab there is none, and a doorstep would only be in the way. */
const hasWayOut = history.length > 1;
/** If it fails, the next try goes the browser's own way. */
let isLeaving = false;

// Older browsers hold nothing back.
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
  const isBack = event.navigationType === 'traverse' && event.userInitiated && index < indexHere();
  // An open menu was asked before, as its listener is the older one.
  if (!isBack || !isDoorstep(index) || !event.cancelable || event.defaultPrevented) return;
  if (isLeaving) return;

  isLeaving = true;
  event.preventDefault();
  let lowest = index;
  // Each time the page is loaded again, another one is laid.
  while (isDoorstep(lowest - 1)) lowest -= 1;
  const steps = lowest - 1 - indexHere();
  setTimeout(() => history.go(steps));
}

const indexHere = (): number => window.navigation.currentEntry?.index ?? 0;

const entryAt = (index: number): NavigationHistoryEntry | undefined =>
  window.navigation.entries()[index];

const isDoorstep = (index: number): boolean =>
  (entryAt(index)?.getState() as typeof MARK | undefined)?.isDoorstep === true;
