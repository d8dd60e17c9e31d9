/** Smallest distance between the password card and the edges of the preview, in points. */
export const CARD_MARGIN = 24;

const WIDEST_CARD = 280;

interface Room {
  width: number;
  /** The current height of the preview's panel. `fullHeight` is its height without a keyboard. */
  height: number;
  fullHeight: number;
  /** 0 while the keyboard is hidden. */
  keyboardHeight: number;
  bottomInset: number;
}

/** Size of the password card, and the height that the keyboard leaves for it. */
export function passwordDialogLayout(room: Room) {
  const { width, height, fullHeight, keyboardHeight, bottomInset } = room;
  const alreadyGivenUp = Math.max(0, fullHeight - height);
  const overlap = Math.max(0, keyboardHeight - alreadyGivenUp);
  const availableHeight = Math.max(0, height - overlap - (keyboardHeight > 0 ? 0 : bottomInset));
  return {
    availableHeight,
    cardWidth: Math.min(WIDEST_CARD, Math.max(0, width - 2 * CARD_MARGIN)),
    maxCardHeight: Math.max(0, availableHeight - 2 * CARD_MARGIN),
  };
}

/**
 * The height available for the card while the keyboard moves. `progress` is 0 when the keyboard is
 * hidden, and 1 when it is fully shown.
 */
export function passwordDialogMotionHeight(
  { fullHeight, bottomInset }: Pick<Room, 'fullHeight' | 'bottomInset'>,
  keyboardHeight: number,
  progress: number,
): number {
  'worklet';
  const inset = bottomInset * (1 - Math.min(1, Math.max(0, progress)));
  return Math.max(0, fullHeight - Math.max(0, keyboardHeight) - inset);
}
