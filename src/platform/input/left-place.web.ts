/**
 * Who comes back to a page by the keyboard goes on from what they pressed there. Otherwise the Tab
 * key would begin at the top of the page each time.
 */
const places = new Map<string, HTMLElement>();

/** The page is shown a few frames later, and the one above it goes. */
const PATIENCE_MS = 1000;

document.addEventListener(
  'keydown',
  ({ key, target }) => {
    const entry = window.navigation?.currentEntry;
    if (entry && (key === 'Enter' || key === ' ')) places.set(entry.key, target as HTMLElement);
  },
  true,
);

// Who uses a mouse has no place to lose.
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
