import { type ReactNode, useEffect, useRef, useState } from 'react';
import { Pressable, type StyleProp, StyleSheet, type TextStyle, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { withFont } from '@/components/ui/app-text-base';
import { CountedText } from '@/platform/views/text-lines';
import type { MentionSpan } from '@/services/chat/codecs/mentions';
import { META_GAP } from '@/theme/bubble-metrics';
import { C } from '@/theme/tokens';
import { FOLD_MAX_LINES, foldedPart } from './folded-part';
import { renderLinkedBody } from './linked-body';
import { type GhostPiece, MetaTail } from './meta-tail';

export { FOLD_MAX_LINES } from './folded-part';

// Texts of up to `MAY_FOLD` UTF-16 units are never folded, and those of up to `IS_LONG` don't get
// `longTextStyle`, unless they have many lines.
const MAY_FOLD = 120;
const IS_LONG = 500;
/** Longer texts are drawn folded until their height has been measured. */
const PERHAPS_FOLDS = 1000;

interface Props {
  body: string;
  textStyle: StyleProp<TextStyle>;
  /** Applied on top of `textStyle` if the text is long. */
  longTextStyle?: StyleProp<TextStyle>;
  emojiSize?: number;
  /** Invisible text at the end that keeps room for `meta`, the time and ticks. */
  ghost?: readonly GhostPiece[];
  meta?: ReactNode;
  mentions?: readonly MentionSpan[];
  onMentionPress?: (did: string) => void;
  /**
   * Whether the text is unfolded. Given together with `onExpandedChange` by callers that keep this
   * state themselves.
   */
  expanded?: boolean;
  onExpandedChange?: (expanded: boolean) => void;
  /** Reports where the button "展开" stands in the window. */
  onFoldedActionLayout?: (y: number, height: number) => void;
}

export function FoldableMessageBody(props: Props) {
  const { body, textStyle, longTextStyle, emojiSize, ghost = [], meta } = props;
  const hasManyLines = body.split('\n').length > FOLD_MAX_LINES;
  const style = [textStyle, (body.length > IS_LONG || hasManyLines) && longTextStyle];
  const whole = () => (
    <MetaTail a11yLabel={body} ghost={ghost} meta={meta} textStyle={style}>
      {renderLinkedBody(body, props.mentions, props.onMentionPress, emojiSize)}
    </MetaTail>
  );
  if (body.length <= MAY_FOLD && !hasManyLines) return whole();
  return <LongBody {...props} hasManyLines={hasManyLines} textStyle={style} whole={whole} />;
}

function LongBody({
  body,
  textStyle,
  emojiSize,
  meta,
  mentions = [],
  onMentionPress,
  expanded = false,
  onExpandedChange,
  onFoldedActionLayout,
  hasManyLines,
  whole,
}: Props & { hasManyLines: boolean; whole: () => ReactNode }) {
  const [lines, setLines] = useState(0);
  const [ownExpanded, setOwnExpanded] = useState(false);

  const part = foldedPart(body);
  const surelyFolds = hasManyLines || part !== body;
  const isFoldable = surelyFolds || (lines ? lines > FOLD_MAX_LINES : body.length > PERHAPS_FOLDS);
  const isExpanded = onExpandedChange ? expanded : ownExpanded;
  const toggle = () => (onExpandedChange ?? setOwnExpanded)(!isExpanded);
  const pieces = renderLinkedBody(
    part,
    mentions.filter(({ end }) => end <= part.length),
    onMentionPress,
    emojiSize,
  );

  return (
    <View>
      {!surelyFolds && (
        <CountedText
          aria-hidden
          onLines={setLines}
          style={[withFont(textStyle, body), styles.measured]}
        >
          {pieces}
        </CountedText>
      )}
      {isFoldable && !isExpanded ? (
        <>
          <AppText
            raw
            aria-label={body}
            ellipsizeMode="tail"
            numberOfLines={FOLD_MAX_LINES}
            style={textStyle}
          >
            {pieces}
          </AppText>
          <FoldAction label="展开" onLayout={onFoldedActionLayout} onPress={toggle} />
          <View style={styles.meta}>{meta}</View>
        </>
      ) : (
        <>
          {whole()}
          {isFoldable && <FoldAction label="收起" onPress={toggle} />}
        </>
      )}
    </View>
  );
}

interface FoldActionProps {
  label: string;
  onPress: () => void;
  onLayout?: (y: number, height: number) => void;
}

function FoldAction({ label, onPress, onLayout }: FoldActionProps) {
  const button = useRef<View>(null);
  const frame = useRef(0);
  useEffect(() => () => cancelAnimationFrame(frame.current), []);

  // Reports where the button "展开" stands. It is measured in the next frame, because the list may
  // still be moving its rows in this one.
  const report = () => {
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() =>
      button.current?.measureInWindow((_x, y, _width, height) => onLayout?.(y, height)),
    );
  };
  return (
    <Pressable
      ref={button}
      role="button"
      onLayout={onLayout && report}
      onPress={onPress}
      style={styles.action}
    >
      <AppText style={styles.actionLabel}>{label}</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  measured: {
    // In browsers, keeps the Tab key away from the links in this invisible copy of the text, which
    // only serves to count its lines.
    ...({ visibility: 'hidden' } as object),
    left: 0,
    opacity: 0,
    pointerEvents: 'none',
    position: 'absolute',
    right: 0,
    top: 0,
    zIndex: -1,
  },
  action: { alignSelf: 'flex-start', justifyContent: 'center', minHeight: 44 },
  actionLabel: { color: C.inkAccent, fontSize: 15, lineHeight: 18 },
  meta: {
    alignItems: 'center',
    alignSelf: 'flex-end',
    flexDirection: 'row',
    gap: META_GAP,
    pointerEvents: 'none',
  },
});
