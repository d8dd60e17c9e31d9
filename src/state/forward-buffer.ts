/** A message on its way to the screen on which people choose whom it goes to. */
export interface ForwardItem {
  /** As stored, with its frame. */
  text: string;
  /** The id of the message. */
  fwdOf: string;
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
