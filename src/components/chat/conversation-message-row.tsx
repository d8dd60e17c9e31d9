import { memo, type ReactNode, useRef } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import type { MessageContext } from '@/components/chat/hooks/use-message-context';
import { IconCheck20 } from '@/components/icons';
import { CallRecordBubble } from '@/components/message/call-record-bubble';
import { MessageBubble } from '@/components/message/message-bubble';
import { AppText } from '@/components/ui/app-text';
import { formatClockTime } from '@/lib/time-format';
import type { CallRecord, ChatMessage, MessageRowId } from '@/services/chat/chat-records';
import { isForwardable } from '@/services/chat/view/is-forwardable';
import { MSG_GAP, STREAM_PAD_H } from '@/theme/bubble-metrics';
import { C, R, S } from '@/theme/tokens';

/** Always the same functions, or each change would draw every row again. */
export interface MessageActions {
  openMenu: (message: ChatMessage, row: View | null) => void;
  resend: (id: MessageRowId) => void;
  retry: () => void;
  goToQuoted: (id: MessageRowId) => void;
  react: (id: MessageRowId, emoji: string) => void;
  callBack: (media: CallRecord['mediaType']) => void;
  toggle: (id: MessageRowId) => void;
  expand: (id: MessageRowId, expanded: boolean) => void;
  placeFoldedAction: (id: MessageRowId, y: number, height: number) => void;
  openLanguagePacks: () => void;
}

interface Props extends MessageContext {
  actions: MessageActions;
  /** Something stands above it. */
  hasOlder: boolean;
  isHighlighted: boolean;
  isExpanded: boolean;
  /** Undefined while no messages are being selected. */
  isSelected?: boolean;
}

/** One message or call of a conversation. */
export const ConversationMessageRow = memo(function ConversationMessageRow(props: Props) {
  const { message, actions, isSelected, hasOlder, isHighlighted } = props;
  const row = useRef<View>(null);
  const openMenu = () => actions.openMenu(message, row.current);

  return (
    <View ref={row} collapsable={false} style={hasOlder && styles.gap}>
      {isHighlighted && <View style={styles.band} />}
      {message.call ? (
        <CallRow {...message} call={message.call} onPress={actions.callBack} onMenu={openMenu} />
      ) : isSelected === undefined ? (
        <Message {...props} onMenu={openMenu} />
      ) : (
        <SelectableRow message={message} isSelected={isSelected} onToggle={actions.toggle}>
          <StillMessage {...props} />
        </SelectableRow>
      )}
    </View>
  );
});

interface CallRowProps extends Pick<ChatMessage, 'fromMe' | 'ts'> {
  call: CallRecord;
  onPress: (media: CallRecord['mediaType']) => void;
  onMenu: () => void;
}

const CallRow = ({ call, fromMe, ts, onPress, onMenu }: CallRowProps) => (
  <CallRecordBubble
    data={{ ...call, outgoing: fromMe }}
    timeText={formatClockTime(ts)}
    onPress={() => onPress(call.mediaType)}
    onLongPress={onMenu}
  />
);

function Message({ actions, isExpanded, onMenu, ...props }: Props & { onMenu: () => void }) {
  const { message, quotedMessage, quoteSenderLabel, translation, peerDid, selfDid } = props;
  const { id } = message;
  return (
    <MessageBubble
      {...{ message, quotedMessage, quoteSenderLabel, translation, peerDid, selfDid }}
      expanded={isExpanded}
      onExpandedChange={(expanded) => actions.expand(id, expanded)}
      onFoldedActionLayout={(y, height) => actions.placeFoldedAction(id, y, height)}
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

/** Only shows the message. */
export const StillMessage = ({
  message,
  quotedMessage,
  quoteSenderLabel,
  translation,
  peerDid,
  selfDid,
}: MessageContext) => (
  <View style={styles.untouched}>
    <MessageBubble
      {...{ message, quotedMessage, quoteSenderLabel, translation, peerDid, selfDid }}
      onLongPress={nothing}
      onResend={nothing}
      onRetry={nothing}
    />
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
  return (
    <Pressable
      role="checkbox"
      aria-checked={isSelected}
      disabled={!canSelect}
      onPress={() => onToggle(message.id)}
      style={styles.selectable}
    >
      <View style={[styles.check, { borderColor }, isSelected && styles.checked]}>
        {isSelected && <IconCheck20 size={14} color={C.white} />}
      </View>
      <View style={styles.content}>{children}</View>
    </Pressable>
  );
}

interface DaySeparatorProps {
  label: string;
  hasOlder: boolean;
}

export const DaySeparator = memo(function DaySeparator({ label, hasOlder }: DaySeparatorProps) {
  return (
    <View style={[styles.day, hasOlder && styles.gap]}>
      <AppText raw style={styles.dayLabel}>
        {label}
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
  day: {
    alignSelf: 'center',
    backgroundColor: C.dividerAlt,
    borderRadius: R.pill,
    paddingHorizontal: S.md,
    paddingVertical: S.xs,
  },
  dayLabel: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
});
