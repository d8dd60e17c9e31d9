import type * as Phones from './keyboard';

export const keyboard: typeof Phones.keyboard = {
  isVisible: () => false,
  isAlwaysThere: () => matchMedia('(pointer: fine)').matches,
  dismiss() {
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  },
  on: () => () => {},
};
