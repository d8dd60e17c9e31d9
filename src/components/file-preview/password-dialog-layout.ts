/** Kept free around the card, on every side. */
export const CARD_MARGIN = 24;

const WIDEST_CARD = 280;

interface Room {
  width: number;
  /** Of the preview's panel, as it is and as it would be without a keyboard. */
  height: number;
  fullHeight: number;
  /** 0 while it is hidden. */
  keyboardHeight: number;
  bottomInset: number;
}

/** What the keyboard leaves to the card. */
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

/** The same while the keyboard moves; `progress` goes from 0, hidden, to 1. */
export function passwordDialogMotionHeight(
  { fullHeight, bottomInset }: Pick<Room, 'fullHeight' | 'bottomInset'>,
  keyboardHeight: number,
  progress: number,
): number {
  'worklet';
  const inset = bottomInset * (1 - Math.min(1, Math.max(0, progress)));
  return Math.max(0, fullHeight - Math.max(0, keyboardHeight) - inset);
}
