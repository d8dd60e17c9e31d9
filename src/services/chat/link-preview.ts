import type { FrameMediaRef } from './codecs/media-items';

/** The card of a message's first link. */
export interface LinkPreview {
  url: string;
  title?: string;
  desc?: string;
  siteName?: string;
  image?: FrameMediaRef;
  w?: number;
  h?: number;
}
