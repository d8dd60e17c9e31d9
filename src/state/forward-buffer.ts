/** A message that is being forwarded, while the user chooses the recipients on another screen. */
export interface ForwardItem {
  /** The text as its author typed it. For media and cards, the stored text that describes them. */
  text: string;
  /**
   * The id of the forwarded message. Missing for a group's invite card, which is sent for the first
   * time.
   */
  fwdOf?: string;
}

let buffer: readonly ForwardItem[] = [];

export function setForwardBuffer(items: readonly ForwardItem[]): void {
  buffer = items;
}

/** Returns the messages and empties the buffer. */
export function takeForwardBuffer(): readonly ForwardItem[] {
  const items = buffer;
  buffer = [];
  return items;
}
