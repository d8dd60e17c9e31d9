import type * as Phones from './dialog-focus';

/** Where the keyboard was. A dialog that opens as another one closes inherits it. */
let origin: HTMLElement | null = null;

export const takeDialogFocus: typeof Phones.takeDialogFocus = (view) => {
  // Later, as the dialog still stands. One of its actions may also put the focus elsewhere.
  if (!view) return queueMicrotask(goBack);

  const behind = view as unknown as HTMLElement;
  const focused = document.activeElement as HTMLElement | null;
  // A modal window sees to it by itself, and who uses a mouse has no place to lose.
  if (behind.closest('[aria-modal="true"]')) return;
  if (focused !== document.body) origin = focused?.matches(':focus-visible') ? focused : null;
  if (origin) behind.focus({ preventScroll: true });
};

function goBack(): void {
  if (document.activeElement !== document.body) return;
  origin?.focus({ preventScroll: true });
  origin = null;
}
