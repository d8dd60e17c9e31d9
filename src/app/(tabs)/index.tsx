import { router } from 'expo-router';
import { useEffect, useRef, useState } from 'react';
import { FlatList, Pressable, StyleSheet, View } from 'react-native';
import { ChatListEmpty, ChatListSkeleton } from '@/components/chat-list/chat-list-placeholders';
import { CONV_ROW_HEIGHT } from '@/components/chat-list/conversation-row';
import { NetStatusIndicator } from '@/components/chat-list/net-status-indicator';
import {
  HAS_CONVERSATION_PULL_BOUNCE,
  PullBounceList,
  useConversationPullBounce,
} from '@/components/chat-list/pull-bounce';
import { Row } from '@/components/chat-list/row';
import { useChatListUpkeep } from '@/components/chat-list/use-chat-list-upkeep';
import { useConvRowControl } from '@/components/chat-list/use-conv-row-control';
import { useListedConversations } from '@/components/chat-list/use-listed-conversations';
import { useLocalDeviceId } from '@/components/chat-list/use-local-device-id';
import { HeaderButton, TabHeader } from '@/components/home/tab-header';
import { IconPlusBold18 } from '@/components/icons';
import { RouteNotice } from '@/components/ui/route-notice';
import { Screen } from '@/components/ui/screen';
import { SearchField } from '@/components/ui/search-field';
import { markColdStart } from '@/diagnostics/cold-start';
import { useT } from '@/i18n/i18n';
import { useTabBarInset } from '@/navigation/tab-bar-inset';
import { useSteadyRows } from '@/platform/list/steady-rows';
import type { Conversation } from '@/services/chat/chat-records';
import { listConversations } from '@/services/chat-list/conversation-listing';
import { conversationSessionId, useAuth, useChatsLoaded, useSyncedOnce } from '@/state/chats';
import { useConvPrefsSnapshot } from '@/state/conv-prefs';
import { nextUnreadIndex, useUnreadJump } from '@/state/unread-jump';
import { C, R } from '@/theme/tokens';

export default function ChatListScreen() {
  const { did } = useAuth();
  const conversations = useListedConversations();
  const prefs = useConvPrefsSnapshot();
  const deviceId = useLocalDeviceId(did);
  const rows = listConversations(conversations, prefs, conversationSessionId, deviceId);
  const isKnown = useIsListKnown();
  const bottom = useTabBarInset();
  useChatListUpkeep(did, conversations);

  return (
    <Screen>
      <TabHeader title="聊天" center={<NetStatusIndicator />}>
        <HeaderButton label="新建聊天" onPress={() => router.push('/add')}>
          <IconPlusBold18 color={C.inkAccent} />
        </HeaderButton>
      </TabHeader>
      <SearchEntry />
      {rows.length > 0 ? (
        <ConversationList rows={rows} bottom={bottom} />
      ) : (
        <View style={[styles.fill, { paddingBottom: bottom }]}>
          {isKnown ? <ChatListEmpty /> : <ChatListSkeleton />}
        </View>
      )}
      <RouteNotice />
    </Screen>
  );
}

/**
 * Whether the conversations have been loaded and synced, so that an empty list means that there are
 * none.
 */
function useIsListKnown(): boolean {
  const isLoaded = useChatsLoaded();
  const isSynced = useSyncedOnce();

  useEffect(() => {
    if (isLoaded) markColdStart('list');
  }, [isLoaded]);

  return isLoaded && isSynced;
}

/** Looks like a search field, but opens the search page when pressed. */
function SearchEntry() {
  const t = useT();
  return (
    <Pressable
      accessibilityRole="search"
      aria-label={t('搜索')}
      onPress={() => router.push('/search')}
      style={styles.search}
    >
      <View aria-hidden style={styles.untouched}>
        <SearchField readOnly tabIndex={-1} variant="pill" value="" placeholder="搜索" />
      </View>
    </Pressable>
  );
}

function ConversationList({ rows, bottom }: { rows: Conversation[]; bottom: number }) {
  const [isSwiping, setSwiping] = useState(false);
  const { pull, pan, nativeScroll, pullDragging, onScroll, setHorizontalSwipeActive } =
    useConversationPullBounce();
  const control = useConvRowControl((active) => {
    setSwiping(active);
    setHorizontalSwipeActive(active);
  });
  const list = useRef<FlatList<Conversation>>(null);
  const cursor = useRef(0);
  const ids = rows.map(({ id }) => id);

  useSteadyRows(list, ids, CONV_ROW_HEIGHT);
  useUnreadJump(() => {
    const target = nextUnreadIndex(
      rows.map(({ unread }) => unread),
      cursor.current,
    );
    if (!target) return;
    cursor.current = target.next;
    list.current?.scrollToIndex({ index: target.index, viewPosition: 0 });
  });

  return (
    <PullBounceList pull={pull} pan={pan} nativeScroll={nativeScroll}>
      <FlatList
        ref={list}
        data={rows}
        keyExtractor={({ id }) => id}
        renderItem={({ item }) => <Row c={item} ctl={control} />}
        getItemLayout={rowLayout}
        initialNumToRender={10}
        maxToRenderPerBatch={5}
        windowSize={5}
        scrollEnabled={!isSwiping && !pullDragging}
        scrollEventThrottle={16}
        {...(HAS_CONVERSATION_PULL_BOUNCE && { onScroll, overScrollMode: 'never' })}
        contentContainerStyle={{ paddingBottom: bottom }}
        style={styles.fill}
      />
    </PullBounceList>
  );
}

/** All rows have the same height, so the list can jump to any of them without measuring. */
const rowLayout = (_: unknown, index: number) => ({
  length: CONV_ROW_HEIGHT,
  offset: CONV_ROW_HEIGHT * index,
  index,
});

const styles = StyleSheet.create({
  fill: { flex: 1 },
  /** The radius and offset are for the focus ring. */
  search: { borderRadius: R.xl, marginBottom: 8, marginHorizontal: 20, outlineOffset: 2 },
  untouched: { pointerEvents: 'none' },
});
