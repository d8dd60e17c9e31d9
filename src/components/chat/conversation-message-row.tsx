import { memo, type ReactNode, useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { MessageContext } from '@/components/chat/hooks/use-message-context';
import { IconCheck20 } from '@/components/icons';
import { CallRecordBubble } from '@/components/message/call-record-bubble';
import { UndrawnMessage } from '@/components/message/undrawn-message';
import { AppText } from '@/components/ui/app-text';
import { Boundary } from '@/components/ui/boundary';
import { useT } from '@/i18n/i18n';
import { formatClockTime } from '@/lib/time-format';
import { InertView } from '@/platform/views/inert-view';
import type { CallRecord, ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { lastingIdOf } from '@/services/chat/messages/message-ids';
import { isForwardable } from '@/services/chat/view/is-forwardable';
import { messagePreview, shownDigest } from '@/services/chat/view/message-preview';
import { MSG_GAP, STREAM_PAD_H } from '@/theme/bubble-metrics';
import { C, R, S } from '@/theme/tokens';

/**
 * These must stay the same function objects between renderings. Otherwise every change would render
 * all rows again.
 */
export interface MessageActions {
  openMenu: (message: ChatMessage, row: View | null) => void;
  resend: (id: MessageRowId) => void;
  retry: () => void;
  goToQuoted: (id: MessageRowId | undefined) => void;
  react: (id: MessageRowId, emoji: string) => void;
  /**
   * Calls the other person back. Missing in groups, because they have no calls between two people.
   */
  callBack?: ((media: CallRecord['mediaType']) => void) | undefined;
  toggle: (id: MessageRowId) => void;
  expand: (id: MessageRowId, expanded: boolean) => void;
  placeFoldedAction: (id: MessageRowId, y: number, height: number) => void;
  openLanguagePacks: () => void;
}

interface Props extends MessageContext {
  actions: MessageActions;
  /** Whether there is an older item above this one, which needs a gap in between. */
  hasOlder: boolean;
  isHighlighted: boolean;
  isExpanded: boolean;
  /** Whether the message is selected. Undefined unless the user is selecting messages. */
  isSelected?: boolean;
}

/** One message or call in a conversation. */
export const ConversationMessageRow = memo(function ConversationMessageRow(props: Props) {
  const { actions, isSelected, hasOlder, isHighlighted, isExpanded, ...shown } = props;
  const { message } = shown;
  const row = useRef<View>(null);
  const openMenu = () => actions.openMenu(message, row.current);

  return (
    <View ref={row} collapsable={false} style={hasOlder && styles.gap}>
      {isHighlighted && <LocateBand />}
      <Boundary value={message} fallback={<UndrawnMessage onMenu={openMenu} />}>
        {message.call ? (
          <CallRow {...message} call={message.call} onPress={actions.callBack} onMenu={openMenu} />
        ) : isSelected === undefined ? (
          <Message {...shown} {...{ actions, isExpanded }} onMenu={openMenu} />
        ) : (
          <SelectableRow message={message} isSelected={isSelected} onToggle={actions.toggle}>
            <StillMessage {...shown} translation={undefined} />
          </SelectableRow>
        )}
      </Boundary>
    </View>
  );
});

/** Highlights the message to which the list was scrolled, for example from a search or a quote. */
export const LocateBand = () => <View style={styles.band} />;

interface CallRowProps extends Pick<ChatMessage, 'fromMe' | 'ts'> {
  call: CallRecord;
  onPress: MessageActions['callBack'];
  onMenu: () => void;
}

const CallRow = ({ call, fromMe, ts, onPress, onMenu }: CallRowProps) => (
  <CallRecordBubble
    data={{ ...call, outgoing: fromMe }}
    timeText={formatClockTime(ts)}
    onPress={() => onPress?.(call.mediaType)}
    onLongPress={onMenu}
  />
);

interface MessageProps extends MessageContext, Pick<Props, 'actions' | 'isExpanded'> {
  onMenu: () => void;
}

function Message({ Bubble, actions, isExpanded, onMenu, ...shown }: MessageProps) {
  const { id } = shown.message;
  const lastingId = lastingIdOf(shown.message);
  return (
    <Bubble
      {...shown}
      expanded={isExpanded}
      onExpandedChange={(expanded) => actions.expand(lastingId, expanded)}
      onFoldedActionLayout={(y, height) => actions.placeFoldedAction(lastingId, y, height)}
      onLongPress={onMenu}
      onPackLink={actions.openLanguagePacks}
      onQuotePress={actions.goToQuoted}
      onRemoveReaction={(emoji) => actions.react(id, emoji)}
      onResend={() => actions.resend(id)}
      onRetry={actions.retry}
    />
  );
}

const nothing = () => {};

/**
 * A message in which nothing can be pressed. It is shown above the actions of the message's menu,
 * and in the chat while the user selects messages.
 */
export const StillMessage = ({ Bubble, ...shown }: MessageContext) => (
  <View style={styles.untouched}>
    <Boundary value={shown.message}>
      <Bubble {...shown} isStill onLongPress={nothing} onResend={nothing} onRetry={nothing} />
    </Boundary>
  </View>
);

interface SelectableRowProps {
  message: ChatMessage;
  isSelected: boolean;
  onToggle: (id: MessageRowId) => void;
  children: ReactNode;
}

function SelectableRow({ message, isSelected, onToggle, children }: SelectableRowProps) {
  const canSelect = isForwardable(message);
  const borderColor = isSelected ? C.inkAccent : canSelect ? '#CBD2DD' : C.textTertiary;
  const t = useT();
  return (
    <Pressable
      role="checkbox"
      aria-checked={isSelected}
      aria-label={shownDigest(messagePreview(message), t)}
      disabled={!canSelect}
      onPress={() => onToggle(lastingIdOf(message))}
      style={styles.selectable}
    >
      <View style={[styles.check, { borderColor }, isSelected && styles.checked]}>
        {isSelected && <IconCheck20 size={14} color={C.white} />}
      </View>
      <InertView style={styles.content}>{children}</InertView>
    </Pressable>
  );
}

/**
 * A line between the messages: the name of a day, or something that the app tells, such as that a
 * member has joined.
 */
export const ChatLine = memo(function ChatLine({ text }: { text: string }) {
  return (
    <View style={styles.line}>
      <AppText raw style={styles.lineText}>
        {text}
      </AppText>
    </View>
  );
});

const styles = StyleSheet.create({
  gap: { marginTop: MSG_GAP },
  band: {
    backgroundColor: C.locateBand,
    bottom: -16,
    left: -16,
    pointerEvents: 'none',
    position: 'absolute',
    right: -16,
    top: -MSG_GAP,
  },
  untouched: { pointerEvents: 'none' },
  selectable: { alignItems: 'center', flexDirection: 'row' },
  check: {
    alignItems: 'center',
    borderRadius: 12,
    borderWidth: 1.5,
    height: 24,
    justifyContent: 'center',
    marginLeft: STREAM_PAD_H,
    width: 24,
  },
  checked: { backgroundColor: C.inkAccent },
  content: { flex: 1, minWidth: 0 },
  line: {
    alignSelf: 'center',
    backgroundColor: C.dividerAlt,
    borderRadius: R.md,
    maxWidth: '86%',
    paddingHorizontal: S.md,
    paddingVertical: S.xs,
  },
  lineText: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4, textAlign: 'center' },
});
