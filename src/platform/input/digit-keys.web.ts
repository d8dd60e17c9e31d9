import type * as Phones from './digit-keys';

export const onDigitKeys: typeof Phones.onDigitKeys = (press) => {
  const listener = (event: KeyboardEvent) => {
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    // Without this check, holding a digit key down would enter wrong PINs until no attempt is left.
    if (event.repeat && event.key !== 'Backspace') return;
    if (/^(\d|Backspace)$/.test(event.key)) press(event.key);
  };
  document.addEventListener('keydown', listener);
  return () => document.removeEventListener('keydown', listener);
};
