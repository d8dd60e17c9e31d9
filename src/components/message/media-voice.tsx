import type { ReactNode } from 'react';
import { UnshownMedia } from '@/components/media/unshown-media';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';

interface Props {
  frame: MediaFrame;
  localUri?: string;
  /** The time. */
  meta: string;
  mine: boolean;
  receipt: ReactNode;
  failed: boolean;
  onResend?: () => void;
  onLongPress?: () => void;
}

/** Voice notes can't be played yet. */
export const MediaVoice = ({ frame, mine, meta, receipt, onLongPress }: Props) => (
  <UnshownMedia frame={frame} mine={mine} time={meta} receipt={receipt} onLongPress={onLongPress} />
);
