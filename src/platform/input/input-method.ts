interface KeyPress {
  key: string;
  isComposing?: boolean;
  keyCode?: number;
}

/**
 * While a word is composed, as in Chinese, the keys belong to that. Safari ends the word before it
 * tells of the key that did, and only the old code still says whose it was.
 */
export const isOfInputMethod = ({ isComposing, keyCode }: KeyPress): boolean =>
  isComposing || keyCode === 229;
