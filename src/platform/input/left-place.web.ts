/**
 * For each page, the element that was last pressed by keyboard. It gets the focus again when the
 * user goes back to that page. Otherwise the Tab key would begin at the top.
 */
const places = new Map<string, HTMLElement>();

/**
 * How long to wait for the page to which the user goes back. Usually it is visible after a few
 * frames.
 */
const PATIENCE_MS = 1000;

document.addEventListener(
  'keydown',
  ({ key, target }) => {
    const entry = window.navigation?.currentEntry;
    if (entry && (key === 'Enter' || key === ' ')) places.set(entry.key, target as HTMLElement);
  },
  true,
);

// People who use a mouse don't need the focus back on what they last pressed by keyboard.
document.addEventListener('pointerdown', () => places.clear(), true);

window.navigation?.addEventListener('currententrychange', ({ navigationType }) => {
  const place = places.get(window.navigation.currentEntry?.key ?? '');
  if (navigationType === 'traverse' && place) void goOnFrom(place);
});

async function goOnFrom(place: HTMLElement): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  const isLost = () => document.activeElement === document.body && place.checkVisibility();
  while (!isLost() && performance.now() < end) await new Promise(requestAnimationFrame);
  if (isLost()) place.focus({ preventScroll: true });
}
