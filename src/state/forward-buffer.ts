/** A message on its way to the screen on which people choose whom it goes to. */
export interface ForwardItem {
  /** Media and cards as stored; of all else what its author typed. */
  text: string;
  /** The id of the message. Missing for a card that nobody has sent yet. */
  fwdOf?: string;
}

let buffer: readonly ForwardItem[] = [];

export function setForwardBuffer(items: readonly ForwardItem[]): void {
  buffer = items;
}

/** Empties it. */
export function takeForwardBuffer(): readonly ForwardItem[] {
  const items = buffer;
  buffer = [];
  return items;
}
