import type * as Phones from './back-button';

const listeners = new Set<() => boolean>();

export const onBackButton: typeof Phones.onBackButton = (listener) => {
  // An entry of its own, so that each removal takes away just one.
  const entry = () => listener();
  listeners.add(entry);
  document.addEventListener('keydown', onKeyDown);
  return () => {
    listeners.delete(entry);
  };
};

function onKeyDown(event: KeyboardEvent): void {
  // Escape also ends the input of a Chinese word; a modal window above the page listens by itself.
  if (event.key !== 'Escape' || event.isComposing) return;
  if (document.querySelector('[aria-modal="true"]')) return;
  [...listeners].reverse().some((listener) => listener());
}
