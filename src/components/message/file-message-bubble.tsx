import { Pressable, StyleSheet, View } from 'react-native';
import {
  CAPTION_COLOR,
  CAPTION_EMOJI_SIZE,
  CAPTION_FONT_SIZE,
  CAPTION_LINE_HEIGHT,
  CAPTION_PADDING_H,
  CAPTION_PADDING_V,
} from '@/components/media/tiles/caption-metrics';
import { AppText } from '@/components/ui/app-text';
import {
  BUBBLE_BG_THEIRS,
  BUBBLE_R,
  BUBBLE_R_TAIL,
  BUBBLE_SHADOW_THEIRS,
  FILE_BUBBLE_MAX_W,
} from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { renderFluentEmojiText } from './fluent-emoji';
import { MediaFileCard, type MediaFileCardProps } from './media-file-card';

export function FileMessageBubble(props: Omit<MediaFileCardProps, 'presentation'>) {
  const { caption } = props.frame;
  return (
    <View style={[styles.bubble, props.mine ? styles.mine : styles.theirs]}>
      <MediaFileCard {...props} presentation="bubble" />
      {caption && (
        <Pressable
          // With the Tab key people already reach the file, which opens the same menu.
          tabIndex={-1}
          delayLongPress={280}
          onLongPress={props.onLongPress}
          style={styles.caption}
        >
          <AppText raw aria-label={caption} style={styles.captionText}>
            {renderFluentEmojiText(caption, CAPTION_EMOJI_SIZE, 'file-caption')}
          </AppText>
        </Pressable>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  bubble: { borderRadius: BUBBLE_R, maxWidth: FILE_BUBBLE_MAX_W, overflow: 'hidden' },
  mine: { backgroundColor: C.surfaceLilac, borderBottomRightRadius: BUBBLE_R_TAIL },
  theirs: {
    backgroundColor: BUBBLE_BG_THEIRS,
    borderBottomLeftRadius: BUBBLE_R_TAIL,
    boxShadow: BUBBLE_SHADOW_THEIRS,
  },
  caption: {
    cursor: 'auto',
    paddingBottom: CAPTION_PADDING_V,
    paddingHorizontal: CAPTION_PADDING_H,
  },
  captionText: {
    color: CAPTION_COLOR,
    fontSize: CAPTION_FONT_SIZE,
    lineHeight: CAPTION_LINE_HEIGHT,
  },
});
