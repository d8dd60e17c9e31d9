import { MessageReceipt } from '@/components/message/message-receipt';
import type { MessageStatus } from '@/services/chat/chat-records';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { UnshownMedia } from './unshown-media';

interface Props {
  frame: MediaFrame;
  localUris?: string[];
  mine: boolean;
  time: string;
  /** Of an own message. */
  status?: MessageStatus;
  /** Of the upload. */
  progress?: number;
  failed: boolean;
  onRetry: () => void;
  onLongPress?: () => void;
}

/** Albums can't be shown yet. */
export const MediaAlbum = ({ frame, mine, time, status, onLongPress }: Props) => (
  <UnshownMedia
    frame={frame}
    mine={mine}
    time={time}
    receipt={<MessageReceipt status={status} />}
    onLongPress={onLongPress}
  />
);
