/**
 * How many steps through the browser's history the app has asked for that haven't begun yet. The
 * app counts them, because Firefox reports `userInitiated: false` also for its Back button.
 */
let ownSteps = 0;
let isOwnStep = false;

const { go } = history;
// The router goes back with this function.
history.go = (steps = 0) => {
  if (window.navigation?.entries()[indexHere() + steps]) ownSteps += 1;
  go.call(history, steps);
};

window.navigation?.addEventListener('navigate', ({ navigationType }) => {
  if (navigationType !== 'traverse') return;
  isOwnStep = ownSteps > 0;
  if (isOwnStep) ownSteps -= 1;
});

/** Whether the user goes back, by the browser's button or a gesture, and not the app itself. */
export const isBackGesture = (event: NavigateEvent): boolean =>
  event.navigationType === 'traverse' &&
  event.destination.index < indexHere() &&
  (event.userInitiated || !isOwnStep);

/** The current page's place in the browser's history. */
export const indexHere = (): number => window.navigation.currentEntry?.index ?? 0;
