import { router } from 'expo-router';
import { type RefObject, useEffect, useEffectEvent, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useConversationJump } from '@/components/chat/hooks/use-conversation-jump';
import type { MessageContext } from '@/components/chat/hooks/use-message-context';
import { MeetingRecordCard } from '@/components/groups/chat/meeting-record-card';
import { VoiceNotesOfScreen } from '@/components/message/voice/voice-notes-of-screen';
import type { MessageTranslation } from '@/components/translation/use-message-translation';
import { Boundary } from '@/components/ui/boundary';
import { serverTimeNow } from '@/core/server-clock';
import { useEveryMinute } from '@/hooks/use-every-minute';
import { useFoldedActionScroll } from '@/hooks/use-folded-action-scroll';
import { KeepRows } from '@/hooks/use-kept-row';
import { useLocale, useT } from '@/i18n/i18n';
import { formatDaySeparator } from '@/lib/time-format';
import { useLasting } from '@/lib/use-lasting';
import { InvertedList, type InvertedListHandle } from '@/platform/list/inverted-list';
import type { ChatMessage, Conversation, MessageRowId } from '@/services/chat/chat-records';
import { buildItems } from '@/services/chat/view/conversation-items';
import { buildGroupItems, type GroupListItem } from '@/services/chat/view/group-conversation-items';
import { loadOlderMessages, resend, retryUndecryptable, sendReaction } from '@/state/chats';
import { MSG_GAP, STREAM_PAD_V } from '@/theme/bubble-metrics';
import {
  ChatLine,
  ConversationMessageRow,
  LocateBand,
  type MessageActions,
} from './conversation-message-row';

type Ids = ReadonlySet<MessageRowId>;

interface Props extends Pick<MessageActions, 'openMenu' | 'callBack' | 'toggle'> {
  conversation: Conversation;
  contextOf: (message: ChatMessage) => MessageContext;
  /** Called for each message that comes into view. */
  autoTranslate: MessageTranslation['autoTranslate'];
  /** Sends a text again that wasn't sent because it couldn't be translated. */
  translateAgain: (message: ChatMessage) => void;
  /** Undefined unless the user is selecting messages. */
  selectedIds?: Ids;
  /** The height of everything that covers the lower end of the list. */
  coveredBottom: number;
  onQuotedMissing: () => void;
}

export function ConversationMessageList({
  conversation,
  contextOf,
  autoTranslate,
  translateAgain,
  selectedIds,
  coveredBottom,
  onQuotedMissing,
  ...handlers
}: Props) {
  const { id: conversationId, messages, hasMore } = conversation;
  const t = useT();
  const items = itemsOf(conversation, dayLabels(useToday(), useLocale())).reverse();

  const list = useRef<InvertedListHandle>(null);
  const [openedFromRows, setOpenedFromRows] = useState(0);
  const [keepRows] = useState(() => () => {
    setOpenedFromRows((count) => count + 1);
    return () => setOpenedFromRows((count) => count - 1);
  });
  const { viewportRef, offsetRef, onScroll, markExpandedChange, onFoldedActionLayout } =
    useFoldedActionScroll(list, coveredBottom);
  const [expandedIds, setExpandedIds] = useState<Ids>(new Set());
  const expand = (id: MessageRowId, expanded: boolean) =>
    setExpandedIds((before) => {
      const next = new Set(before);
      if (expanded) next.add(id);
      else next.delete(id);
      return next;
    });
  const { highlightedId, jumpTo } = useConversationJump({
    ...{ conversationId, list, items },
    onExpand: (id) => expand(id, true),
  });
  const toEnd = () => list.current?.scrollToOffset({ offset: 0, animated: true });
  useFollowOwnMessages(messages.at(-1), toEnd);
  useReturnToEnd(openedFromRows > 0, offsetRef, toEnd);

  const onViewableItems = useMessagesInView(messages, autoTranslate);

  const actions = useLasting({
    ...handlers,
    resend(id) {
      const message = messages.find((each) => each.id === id);
      if (message?.status === 'translateFailed') translateAgain(message);
      else resend(conversationId, id);
    },
    retry: () => retryUndecryptable(conversationId),
    react: (id, emoji) => void sendReaction(conversationId, id, emoji),
    goToQuoted(id) {
      if (!id || !jumpTo(id)) onQuotedMissing();
    },
    expand(id, expanded) {
      markExpandedChange(id, expanded);
      expand(id, expanded);
    },
    placeFoldedAction: onFoldedActionLayout,
    openLanguagePacks: () => router.push('/translate-service'),
  } satisfies MessageActions);

  function renderItem(item: GroupListItem, index: number) {
    const hasOlder = index < items.length - 1;
    if (item.kind !== 'msg') {
      return (
        <View style={hasOlder && styles.gap}>
          {item.id === highlightedId && <LocateBand />}
          {item.kind === 'meeting' ? (
            <Boundary value={item.info}>
              <MeetingRecordCard info={item.info} />
            </Boundary>
          ) : (
            <ChatLine text={item.kind === 'sep' ? item.label : item.text} />
          )}
        </View>
      );
    }
    const { id, message, showAvatar } = item;
    return (
      <ConversationMessageRow
        {...{ ...contextOf(message), showAvatar }}
        {...{ actions, hasOlder }}
        isExpanded={expandedIds.has(id)}
        isHighlighted={message.id === highlightedId}
        isSelected={selectedIds?.has(id)}
      />
    );
  }

  return (
    <View ref={viewportRef} collapsable={false} style={styles.viewport}>
      <KeepRows value={keepRows}>
        <VoiceNotesOfScreen>
          <InvertedList
            ref={list}
            label={t('聊天记录')}
            items={items}
            renderItem={renderItem}
            bottomSpace={coveredBottom}
            topSpace={STREAM_PAD_V}
            isStill={openedFromRows > 0}
            onScroll={onScroll}
            onViewableItems={onViewableItems}
            onEndReached={() => hasMore && void loadOlderMessages(conversationId)}
          />
        </VoiceNotesOfScreen>
      </KeepRows>
    </View>
  );
}

type DayLabel = (ts: number) => string;

function itemsOf({ kind, groupId, messages }: Conversation, dayLabel: DayLabel): GroupListItem[] {
  if (groupId) return buildGroupItems(messages, kind === 'privacy', dayLabel);
  return buildItems(messages, dayLabel);
}

/**
 * Calls `handle` for each message that comes into view, and again if the message changes while
 * visible.
 */
function useMessagesInView(
  messages: readonly ChatMessage[],
  handle: (message: ChatMessage) => void,
): (items: readonly GroupListItem[]) => void {
  const seen = useRef<Ids>(new Set());
  useEffect(() => {
    for (const message of messages) if (seen.current.has(message.id)) handle(message);
  }, [messages, handle]);

  return (items) => {
    const inView = items.flatMap((item) => (item.kind === 'msg' ? item.message : []));
    seen.current = new Set(inView.map(({ id }) => id));
    for (const message of inView) handle(message);
  };
}

/** Scrolls to the end when the user sends a message, even if they had scrolled up. */
function useFollowOwnMessages(newest: ChatMessage | undefined, toEnd: () => void): void {
  const follow = useEffectEvent(toEnd);
  const outgoing = newest?.fromMe && newest.status === 'sending' ? newest.id : undefined;
  useEffect(() => {
    if (outgoing) follow();
  }, [outgoing]);
}

/**
 * Scrolls to the end when the user comes back from viewing a picture or video, if the list was at
 * its end before. Messages may have arrived meanwhile.
 */
function useReturnToEnd(isAway: boolean, offset: RefObject<number>, toEnd: () => void): void {
  const comeBack = useEffectEvent(toEnd);
  useEffect(() => {
    if (isAway && offset.current <= 1) return () => comeBack();
  }, [isAway, offset]);
}

/** The start of the current day. Updates at midnight. */
function useToday(): number {
  // Otherwise the React Compiler would keep the first date for ever, because it can't see that the
  // time changes.
  'use no memo';
  useEveryMinute();
  return new Date(serverTimeNow()).setHours(0, 0, 0, 0);
}

/** Returns a new function for each language, so that the list updates the names of the days. */
const dayLabels =
  (today: number, _locale: string): DayLabel =>
  (ts) =>
    formatDaySeparator(ts, today);

const styles = StyleSheet.create({ viewport: { flex: 1 }, gap: { marginTop: MSG_GAP } });
