import type { ComponentProps, ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconArrowUpRight13, IconGlobe20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { ExclaimBadge } from '@/components/ui/exclaim-badge';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import type { TranslationView } from '@/services/translation/translation-view';
import {
  BUBBLE_GAP,
  META_GAP,
  META_MINE,
  META_THEIRS,
  TRANS_BODY_COMP,
  TRANS_BODY_LH_FIT,
  TRANS_BODY_SIZE,
  TRANS_DIVIDER_MINE,
  TRANS_DIVIDER_THEIRS,
  TRANS_FOOTER_GAP,
  TRANS_META_LH,
  TRANS_META_SIZE,
} from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { FoldableMessageBody } from './foldable-message-body';

const PACK_LINK_COLOR = '#F59E0B';
const EMOJI_SIZE = 18;

interface Props
  extends Pick<
    ComponentProps<typeof FoldableMessageBody>,
    'expanded' | 'onExpandedChange' | 'onFoldedActionLayout'
  > {
  view: TranslationView;
  mine: boolean;
  time: string;
  /** The ticks of the user's own message, or a note that it couldn't be sent. */
  receipt: ReactNode;
  onPackLink?: () => void;
}

/** A translated message, or one whose translation is running or has failed. */
export function TranslatedBody(props: Props) {
  const { view, mine, time, receipt, onPackLink, onFoldedActionLayout } = props;
  const divider = mine ? TRANS_DIVIDER_MINE : TRANS_DIVIDER_THEIRS;
  const meta = { color: mine ? META_MINE : META_THEIRS };
  // Draws the original or the translation. Both are folded and unfolded together.
  const words = (text: string, isLast: boolean) => (
    <FoldableMessageBody
      body={text}
      textStyle={styles.words}
      emojiSize={EMOJI_SIZE}
      expanded={props.expanded}
      onExpandedChange={props.onExpandedChange}
      onFoldedActionLayout={isLast ? onFoldedActionLayout : undefined}
    />
  );
  return (
    <View style={styles.body}>
      {view.top !== null && words(view.top, view.bottom === null)}
      {view.divider && <View style={[styles.divider, { backgroundColor: divider }]} />}
      {view.bottom !== null && words(view.bottom, true)}
      <View style={styles.footer}>
        <State view={view} mine={mine} color={meta.color} />
        <View style={[styles.group, styles.end]}>
          {view.packLink && onPackLink && <PackLink onPress={onPackLink} />}
          {!(mine && view.status) && (
            <View style={styles.time}>
              <AppText raw style={[styles.footerText, meta]}>
                {time}
              </AppText>
              {mine && receipt}
            </View>
          )}
        </View>
      </View>
    </View>
  );
}

function State({ view, mine, color }: Pick<Props, 'view' | 'mine'> & { color: string }) {
  const t = useT();
  const hasFailed = view.status === '翻译失败';
  const shown = hasFailed ? C.danger : color;
  return (
    <View style={[styles.group, styles.state]}>
      {hasFailed && mine ? <ExclaimBadge /> : <IconGlobe20 size={13} color={shown} />}
      <AppText numberOfLines={1} style={[styles.footerText, { color: shown }]}>
        {view.status || (view.from && t('译自{name}', { name: t(view.from) }))}
      </AppText>
    </View>
  );
}

const PackLink = ({ onPress }: { onPress: () => void }) => (
  <Pressable hitSlop={8} onPress={onPress} role="button" style={styles.group}>
    <AppText style={[styles.footerText, { color: PACK_LINK_COLOR }]}>下载离线翻译语言包</AppText>
    <IconArrowUpRight13 color={PACK_LINK_COLOR} />
  </Pressable>
);

const styles = StyleSheet.create({
  body: { gap: BUBBLE_GAP },
  words: {
    color: C.ink,
    fontSize: TRANS_BODY_SIZE,
    lineHeight: TRANS_BODY_LH_FIT,
    marginVertical: -TRANS_BODY_COMP,
  },
  divider: { height: 1 },
  footer: {
    alignItems: 'center',
    columnGap: BUBBLE_GAP,
    flexDirection: 'row',
    flexWrap: 'wrap',
    justifyContent: 'space-between',
    rowGap: TRANS_FOOTER_GAP,
  },
  group: { alignItems: 'center', flexDirection: 'row', gap: TRANS_FOOTER_GAP },
  state: { flexShrink: 1 },
  /** Keeps time and ticks at the end of the bubble, even if they stand on a line of their own. */
  end: { marginStart: 'auto' },
  time: { alignItems: 'center', flexDirection: 'row', gap: META_GAP },
  footerText: { fontSize: TRANS_META_SIZE, lineHeight: TRANS_META_LH },
});
