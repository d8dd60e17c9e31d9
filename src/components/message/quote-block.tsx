import { useContext } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { useImagePreview } from '@/components/media/use-image-preview';
import { AppText } from '@/components/ui/app-text';
import { type Translator, useT } from '@/i18n/i18n';
import { cutText } from '@/lib/cut-text';
import { ImageView } from '@/platform/views/image-view';
import type { ChatMessage } from '@/services/chat/chat-records';
import { type MediaFrame, parseMedia } from '@/services/chat/codecs/media-frame';
import type { ReplyQuote } from '@/services/chat/codecs/reply';
import {
  isUserMessagePreview,
  messagePreview,
  messagePreviewIcon,
  shownDigest,
} from '@/services/chat/view/message-preview';
import { C, S } from '@/theme/tokens';
import { DigestText } from './digest-text';
import { MessageLongPress } from './long-press';

interface Props {
  quote: ReplyQuote;
  mine: boolean;
  /**
   * The quoted message, if it is on this device. Its text is shown then, because the sender of a
   * reply could have changed the copy inside the reply.
   */
  quoted?: ChatMessage;
  /**
   * The name to show for the quoted message's author, instead of the one that the reply contains.
   */
  senderLabel?: string;
  onPress?: () => void;
}

/** The longest name that is drawn, in UTF-16 units. No screen shows more in one line. */
const SHOWN_MAX = 200;

/** Shows the message that a reply answers. */
export function QuoteBlock({ quote, mine, quoted, senderLabel, onPress }: Props) {
  const t = useT();
  const frame = quoted && pictureFrame(quoted);
  return (
    <Pressable
      delayLongPress={280}
      disabled={!onPress}
      onLongPress={useContext(MessageLongPress)}
      onPress={onPress}
      role="button"
      style={[styles.block, mine ? styles.mine : styles.theirs]}
    >
      <View style={styles.accent} />
      {frame && <Cover frame={frame} localUri={quoted.mediaUris?.[0] ?? quoted.mediaUri} />}
      <View style={styles.texts}>
        <AppText raw numberOfLines={1} style={styles.sender}>
          {cutText(senderLabel ?? quote.sender, SHOWN_MAX)}
        </AppText>
        <DigestText
          isFile={quoted !== undefined && messagePreviewIcon(quoted) === 'file'}
          style={styles.digest}
        >
          {(quoted ? previewOf(quoted, t) : shownDigest(quote.digest, t)) || t('消息')}
        </DigestText>
      </View>
    </Pressable>
  );
}

function previewOf(message: ChatMessage, t: Translator): string {
  const preview = messagePreview(message);
  return isUserMessagePreview(message) ? shownDigest(preview, t) : t(preview);
}

function pictureFrame({ undecryptable, text }: ChatMessage): MediaFrame | null {
  const frame = undecryptable ? null : parseMedia(text);
  return frame && (frame.mediaType === 'image' || frame.mediaType === 'video') ? frame : null;
}

export function Cover({ frame, localUri }: { frame: MediaFrame; localUri?: string }) {
  const item = frame.items?.[0] ?? frame;
  const isImage = item.mime.startsWith('image/');
  const { uri, onError } = useImagePreview(
    item.thumbnail,
    isImage ? item.ref : undefined,
    isImage ? localUri : undefined,
  );
  return (
    <View style={styles.cover}>
      {uri && <ImageView uri={uri} onError={onError} style={StyleSheet.absoluteFill} />}
    </View>
  );
}

const styles = StyleSheet.create({
  block: {
    borderRadius: 6,
    flexDirection: 'row',
    gap: S.sm,
    marginBottom: S.xs,
    paddingHorizontal: S.sm,
    paddingVertical: S.xs,
  },
  mine: { backgroundColor: C.surfaceLilacSoft },
  theirs: { backgroundColor: C.surfaceLilac },
  accent: { backgroundColor: C.inkAccent, width: 3 },
  cover: {
    backgroundColor: C.mediaPlaceholder,
    borderRadius: 6,
    height: 32,
    overflow: 'hidden',
    width: 32,
  },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  sender: { color: C.inkAccent, fontSize: 11, fontWeight: '500', lineHeight: 13.2 },
  digest: { color: C.textSecondary, fontSize: 13, lineHeight: 15.6 },
});
