interface KeyPress {
  key: string;
  isComposing?: boolean;
  keyCode?: number;
}

/**
 * Whether a key belongs to an input method that composes a word, as in Chinese. Safari ends the
 * word before it reports the key that ended it. Only the deprecated `keyCode` still marks that key.
 */
export const isOfInputMethod = ({ isComposing, keyCode }: KeyPress): boolean =>
  isComposing || keyCode === 229;
