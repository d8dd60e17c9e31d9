import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconActSearch22 } from '@/components/icons';
import { ConversationAvatar, isGroup } from '@/components/search/conversation-avatar';
import { HitList } from '@/components/search/hit-list';
import { HitRow } from '@/components/search/hit-row';
import { AppText } from '@/components/ui/app-text';
import { BackButton, NAV_HEIGHT } from '@/components/ui/nav-bar';
import { Screen } from '@/components/ui/screen';
import { TextButton } from '@/components/ui/text-button';
import { useMessageSearch } from '@/hooks/use-message-search';
import { usePersonName } from '@/hooks/use-person';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import { goBack } from '@/navigation/go-back';
import type { Conversation } from '@/services/chat/chat-records';
import { displayName, useConversation } from '@/state/chats';
import { searchedKeyword } from '@/state/searched-keyword';
import { C, R, S, T } from '@/theme/tokens';

const HITS_MAX = 200;

/** The messages in one conversation that contain a search text. */
export default function SearchHitsScreen() {
  const { convId = '' } = useRouteParams<'convId'>();
  const [keyword] = useState(() => searchedKeyword(convId));
  const conv = useConversation(convId);
  const name = useConversationName(conv);
  const options = { limit: HITS_MAX, conversationId: convId };
  const found = useMessageSearch(keyword, options);
  const avatar = <ConversationAvatar conv={conv} peerDid={conv?.did} />;

  useEffect(() => {
    if (!keyword) goBack();
  }, [keyword]);

  return (
    <Screen>
      <SearchedBar keyword={keyword} />
      {found && (
        <HitList
          hits={found.hits}
          name={name}
          renderHit={(hit) => (
            <HitRow
              hit={hit}
              keyword={keyword}
              avatar={avatar}
              fallbackName={name}
              isGroup={isGroup(conv)}
            />
          )}
        />
      )}
    </Screen>
  );
}

function useConversationName(conv?: Conversation): string {
  const t = useT();
  const fallback = conv ? t(displayName(conv)) : t('会话');
  return usePersonName(isGroup(conv) ? null : conv?.did, fallback) || fallback;
}

function SearchedBar({ keyword }: { keyword: string }) {
  return (
    <View style={styles.bar}>
      <BackButton onPress={goBack} />
      <View style={styles.field}>
        <IconActSearch22 size={18} color={C.searchIcon} />
        <AppText raw numberOfLines={1} style={styles.keyword}>
          {keyword}
        </AppText>
      </View>
      <TextButton label="取消" onPress={goBack} />
    </View>
  );
}

const styles = StyleSheet.create({
  bar: {
    alignItems: 'center',
    flexDirection: 'row',
    height: NAV_HEIGHT,
    paddingLeft: 6,
    paddingRight: S.lg,
  },
  field: {
    alignItems: 'center',
    backgroundColor: C.dividerAlt,
    borderRadius: R.md,
    flex: 1,
    flexDirection: 'row',
    gap: S.sm,
    height: 40,
    marginRight: S.md,
    minWidth: 0,
    paddingHorizontal: S.md,
  },
  keyword: { ...T.body, color: C.ink, flex: 1 },
});
