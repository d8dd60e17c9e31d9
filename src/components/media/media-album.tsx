import { LinearGradient } from 'expo-linear-gradient';
import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { renderFluentEmojiText } from '@/components/message/fluent-emoji';
import { MessageReceipt, receiptWidth } from '@/components/message/message-receipt';
import { MetaTail, metaTailGhost } from '@/components/message/meta-tail';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { formatBytes } from '@/lib/format-bytes';
import type { MessageStatus } from '@/services/chat/chat-records';
import { type MediaFrame, mediaFrameItems } from '@/services/chat/codecs/media-frame';
import { identityContext } from '@/state/identity-context';
import {
  BUBBLE_R,
  BUBBLE_R_TAIL,
  IMG_META_ON_SCRIM,
  IMG_SCRIM_COLORS,
  IMG_SCRIM_H,
  IMG_TIME_LH,
  IMG_TIME_SIZE,
  META_GAP,
} from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { MediaGalleryModal } from './media-gallery-modal';
import { MediaTransferOverlay } from './media-transfer-overlay';
import { ALBUM_WIDTH, albumLayout } from './tiles/album-layout';
import { AlbumTile } from './tiles/album-tile';
import {
  CAPTION_COLOR,
  CAPTION_EMOJI_SIZE,
  CAPTION_FONT_SIZE,
  CAPTION_LH_COMP,
  CAPTION_LINE_HEIGHT,
  CAPTION_PADDING_H,
  CAPTION_PADDING_V,
  CAPTION_TIME_COLOR,
  CAPTION_TIME_LINE_HEIGHT,
  CAPTION_TIME_SIZE,
} from './tiles/caption-metrics';
import { useImageAlbumDownload } from './use-image-album-download';

interface Props {
  frame: MediaFrame;
  /**
   * Files on this device, if the user has sent the message. Their indexes are those of the items.
   */
  localUris?: readonly (string | undefined)[];
  mine: boolean;
  time: string;
  /** Whether the message was sent, delivered or read. Only given for the user's own messages. */
  status?: MessageStatus;
  /** Progress of the upload, from 0 to 1. */
  progress?: number;
  failed: boolean;
  onRetry: () => void;
  onLongPress?: () => void;
}

/** A message with several pictures and videos, or with one and a caption. */
export function MediaAlbum(props: Props) {
  const { frame, localUris, mine, time, status, progress, failed, onLongPress } = props;
  const t = useT();
  const [opened, setOpened] = useState<{ index: number; uri: string; generation: number }>();
  /**
   * Each closed gallery makes the tiles check their files again, because the gallery may have
   * downloaded some.
   */
  const [galleriesClosed, setGalleriesClosed] = useState(0);
  const items = mediaFrameItems(frame);
  const { cells, height } = albumLayout(items.length, items[0]);
  const width = items.length > 1 ? ALBUM_WIDTH : cells[0]?.w;

  const isUploading = progress !== undefined || failed;
  const refs = items.flatMap(({ ref }) => (ref ? [ref] : []));
  // An album of pictures is downloaded as a whole. If it contains a video, each item is downloaded
  // on its own, because the user might not want to see the video.
  const isShared =
    items.length > 1 &&
    items.every(({ mime, ref }) => mime.startsWith('image/') && !!ref?.sha256) &&
    !isUploading;
  const download = useImageAlbumDownload(refs, isShared);
  const { uris, onError } = download;
  const isMissing = isShared && !download.ready;
  const size = formatBytes(refs.reduce((sum, ref) => sum + ref.size, 0));

  return (
    <View style={[styles.bubble, mine ? styles.mine : styles.theirs, { width }]}>
      <View style={{ height, width }}>
        {cells.map(({ x, y, w, h }, index) => {
          const item = items[index];
          return (
            item && (
              <View key={index} style={[styles.cell, { height: h, left: x, top: y, width: w }]}>
                <AlbumTile
                  item={item}
                  contentFit={items.length > 1 ? 'cover' : 'contain'}
                  localUri={localUris?.[index]}
                  onOpen={(uri) =>
                    setOpened({
                      index,
                      uri,
                      generation: identityContext.currentIdentityGeneration(),
                    })
                  }
                  onLongPress={onLongPress}
                  transferring={isUploading || isMissing}
                  recheckKey={galleriesClosed}
                  sharedDownload={
                    isShared
                      ? { uri: uris[index] ?? null, onError: () => onError(index) }
                      : undefined
                  }
                />
              </View>
            )
          );
        })}
        <MediaTransferOverlay {...{ progress, failed, onLongPress }} onRetry={props.onRetry} />
        {isMissing && download.progress === undefined && !download.failed && (
          <Pressable
            role="button"
            aria-label={`${t('下载')} ${size}`}
            delayLongPress={280}
            onLongPress={onLongPress}
            onPress={download.retry}
            style={StyleSheet.absoluteFill}
          >
            <MediaTransferOverlay downloadSize={size} />
          </Pressable>
        )}
        {isMissing && (
          <MediaTransferOverlay
            progress={download.progress}
            failed={download.failed}
            onRetry={download.retry}
            onCancel={download.cancel}
            onLongPress={onLongPress}
          />
        )}
        {!frame.caption && (
          <LinearGradient colors={IMG_SCRIM_COLORS} style={styles.scrim}>
            <View style={[styles.meta, styles.scrimMeta]}>
              <AppText raw style={styles.scrimTime}>
                {time}
              </AppText>
              <MessageReceipt status={status} onScrim />
            </View>
          </LinearGradient>
        )}
      </View>
      {frame.caption && (
        <Pressable
          // With the Tab key people already reach the picture, which opens the same menu.
          tabIndex={-1}
          delayLongPress={280}
          onLongPress={onLongPress}
          style={styles.caption}
        >
          <MediaCaption caption={frame.caption} time={time} status={mine ? status : undefined} />
        </Pressable>
      )}
      {opened && (
        <MediaGalleryModal
          items={items}
          start={opened.index}
          source={opened}
          localUris={localUris}
          cachedUris={isShared ? uris : undefined}
          onClose={() => {
            setOpened(undefined);
            setGalleriesClosed((count) => count + 1);
          }}
        />
      )}
    </View>
  );
}

interface CaptionProps {
  caption: string;
  time: string;
  status?: MessageStatus;
}

const MediaCaption = ({ caption, time, status }: CaptionProps) => (
  <MetaTail
    a11yLabel={caption}
    textStyle={styles.captionText}
    ghost={metaTailGhost(time, receiptWidth(status), CAPTION_TIME_SIZE)}
    meta={
      <View style={styles.meta}>
        <AppText raw style={styles.captionTime}>
          {time}
        </AppText>
        <MessageReceipt status={status} />
      </View>
    }
  >
    {renderFluentEmojiText(caption, CAPTION_EMOJI_SIZE, 'album-caption')}
  </MetaTail>
);

const styles = StyleSheet.create({
  bubble: { backgroundColor: C.white, borderRadius: BUBBLE_R, overflow: 'hidden' },
  mine: { borderBottomRightRadius: BUBBLE_R_TAIL },
  theirs: { borderBottomLeftRadius: BUBBLE_R_TAIL },
  cell: { overflow: 'hidden', position: 'absolute' },
  meta: { alignItems: 'center', flexDirection: 'row', gap: META_GAP, paddingBottom: 1 },
  scrim: {
    bottom: 0,
    height: IMG_SCRIM_H,
    left: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
  },
  scrimMeta: { bottom: 7, paddingBottom: 0, position: 'absolute', right: 8 },
  scrimTime: { color: IMG_META_ON_SCRIM, fontSize: IMG_TIME_SIZE, lineHeight: IMG_TIME_LH },
  caption: {
    cursor: 'auto',
    paddingHorizontal: CAPTION_PADDING_H,
    paddingVertical: CAPTION_PADDING_V,
  },
  captionText: {
    color: CAPTION_COLOR,
    fontSize: CAPTION_FONT_SIZE,
    includeFontPadding: false,
    lineHeight: CAPTION_LINE_HEIGHT,
    marginVertical: -CAPTION_LH_COMP,
  },
  captionTime: {
    color: CAPTION_TIME_COLOR,
    fontSize: CAPTION_TIME_SIZE,
    lineHeight: CAPTION_TIME_LINE_HEIGHT,
  },
});
