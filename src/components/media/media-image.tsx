import { MessageReceipt } from '@/components/message/message-receipt';
import type { MessageStatus } from '@/services/chat/chat-records';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { UnshownMedia } from './unshown-media';

interface Props {
  frame: MediaFrame;
  localUri?: string;
  mine: boolean;
  onLongPress?: () => void;
  time: string;
  /** Of an own message. */
  status?: MessageStatus;
}

/** Received pictures can't be shown yet. */
export const MediaImage = ({ frame, mine, time, status, onLongPress }: Props) => (
  <UnshownMedia
    frame={frame}
    mine={mine}
    time={time}
    receipt={mine && <MessageReceipt status={status} />}
    onLongPress={onLongPress}
  />
);
