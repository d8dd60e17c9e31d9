import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import type { MessageStatus } from '@/services/chat/chat-records';
import type { MediaFrame } from '@/services/chat/codecs/media-frame';
import { mediaItemKey } from '@/services/chat/codecs/media-items';
import { BUBBLE_R, BUBBLE_R_TAIL } from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { ImageViewerModal } from './image-viewer';
import { ImageMessageMeta } from './tiles/image-message-meta';
import { MediaImageTile } from './tiles/media-image-tile';
import { mediaPreviewSize } from './tiles/media-preview-size';

interface Props {
  frame: MediaFrame;
  localUri?: string;
  mine: boolean;
  onLongPress?: () => void;
  time: string;
  status?: MessageStatus;
}

const SIDE = 200;

/** A message that consists of one picture. */
export function MediaImage({ frame, localUri, mine, onLongPress, time, status }: Props) {
  const [opened, setOpened] = useState<string>();
  const close = () => setOpened(undefined);
  return (
    <View
      style={[
        styles.box,
        mine ? styles.mine : styles.theirs,
        mediaPreviewSize(frame.w, frame.h, SIDE, SIDE),
      ]}
    >
      <MediaImageTile
        item={frame}
        localUri={localUri}
        onOpen={setOpened}
        onLongPress={onLongPress}
        transferring={status === 'sending' || status === 'failed'}
        renderViewer={(uri) =>
          uri === opened && (
            <ImageViewerModal visible pages={[{ key: mediaItemKey(frame), uri }]} onClose={close} />
          )
        }
      >
        {time !== '' && <ImageMessageMeta time={time} status={mine ? status : undefined} />}
      </MediaImageTile>
    </View>
  );
}

const styles = StyleSheet.create({
  box: { backgroundColor: C.divider, borderRadius: BUBBLE_R, overflow: 'hidden' },
  mine: { borderBottomRightRadius: BUBBLE_R_TAIL },
  theirs: { borderBottomLeftRadius: BUBBLE_R_TAIL },
});
