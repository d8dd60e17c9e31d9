import type * as Phones from './keyboard';

export const keyboard: typeof Phones.keyboard = {
  isVisible: () => false,
  isAlwaysThere: () => matchMedia('(pointer: fine)').matches,
  dismiss() {
    const field = document.activeElement;
    if (field instanceof HTMLElement && field.matches('input, textarea')) field.blur();
  },
  on: () => () => {},
};

/**
 * `keyboardDismissMode` isn't set, because here every scroll, even one by the app itself, would
 * take the focus from the field.
 */
export const searchedList: typeof Phones.searchedList = { keyboardShouldPersistTaps: 'handled' };
