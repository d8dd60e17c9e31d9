import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { UnshownMedia } from './unshown-media';

interface Props {
  frame: MediaFrame;
  localUri?: string;
  mine: boolean;
  onLongPress?: () => void;
}

/** Videos can't be shown yet. */
export const MediaVideo = ({ frame, mine, onLongPress }: Props) => (
  <UnshownMedia frame={frame} mine={mine} onLongPress={onLongPress} />
);
