import { router } from 'expo-router';
import { useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { SearchBar } from '@/components/search/search-bar';
import { SearchHitRow } from '@/components/search/search-hit-row';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Screen } from '@/components/ui/screen';
import { StateIllustration } from '@/components/ui/state-illustration';
import { useMessageSearch } from '@/hooks/use-message-search';
import { usePersonAvatar, usePersonName } from '@/hooks/use-person';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import { formatListTime } from '@/lib/time-format';
import { goBack } from '@/navigation/go-back';
import { searchedList } from '@/platform/input/keyboard';
import type { MessageSearchHit } from '@/services/chat/chat-records';
import { requestLocate, useAuth } from '@/state/chats';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, S, T } from '@/theme/tokens';

const HITS_MAX = 80;

/** Searches the messages of one group. */
export default function GroupSearchScreen() {
  const { id = '' } = useRouteParams<'id'>();
  const [text, setText] = useState('');
  const keyword = text.trim();
  const found = useMessageSearch(text, {
    limit: HITS_MAX,
    conversationId: id,
    failureText: '[group-search] 搜索失败:',
  });

  return (
    <Screen>
      <SearchBar value={text} onChangeText={setText} placeholder="搜索群聊记录" onCancel={goBack} />
      {keyword === '' && <EmptyHint style={styles.hint}>输入关键词，搜索本群聊天记录</EmptyHint>}
      {keyword !== '' && found?.keyword === keyword && found.hits.length === 0 && (
        <NothingFound keyword={keyword} />
      )}
      {keyword !== '' && found && found.hits.length > 0 && (
        <HitList convId={id} hits={found.hits} keyword={keyword} />
      )}
    </Screen>
  );
}

function NothingFound({ keyword }: { keyword: string }) {
  return (
    <View style={styles.nothing}>
      <StateIllustration source={STATE_ILLUSTRATION.searchEmpty} resizeMode="cover" />
      <AppText style={styles.nothingText}>
        {'没有找到“'}
        <AppText raw style={styles.keyword}>
          {keyword}
        </AppText>
        {'”的相关消息'}
      </AppText>
    </View>
  );
}

interface HitListProps {
  convId: string;
  hits: readonly MessageSearchHit[];
  keyword: string;
}

function HitList({ convId, hits, keyword }: HitListProps) {
  const t = useT();
  return (
    <FlatList
      data={hits}
      keyExtractor={(hit) => hit.id}
      {...searchedList}
      ListHeaderComponent={
        <AppText style={styles.count}>
          {t('本群消息 · {length} 条结果', { length: hits.length })}
        </AppText>
      }
      ItemSeparatorComponent={Rule}
      CellRendererComponent={BoundedCell}
      renderItem={({ item }) => <Hit hit={item} convId={convId} keyword={keyword} />}
    />
  );
}

function Hit({ hit, convId, keyword }: Omit<HitListProps, 'hits'> & { hit: MessageSearchHit }) {
  const { id, sender, senderSignPub, pseudonym = '', fromMe, searchText, isFile, ts } = hit;
  const t = useT();
  const { did: own } = useAuth();
  const author = fromMe ? own : sender;
  const name = usePersonName(author) || pseudonym;
  const avatar = usePersonAvatar(author);

  function open(): void {
    requestLocate(convId, id);
    router.dismissTo({ pathname: '/group/[id]', params: { id: convId } });
  }

  return (
    <SearchHitRow
      {...avatar}
      // If the author is unknown, the signing key or message id selects a built-in avatar, so that
      // it is the same each time.
      did={avatar.did || (senderSignPub ?? id)}
      name={fromMe ? t('我') : name}
      text={searchText}
      keyword={keyword}
      isFile={isFile}
      time={formatListTime(ts)}
      onPress={open}
    />
  );
}

const Rule = () => <View style={styles.rule} />;

const styles = StyleSheet.create({
  hint: { marginHorizontal: S.xl, marginTop: 48 },
  nothing: { alignItems: 'center' },
  nothingText: { ...T.body, color: C.textSecondary, marginHorizontal: S.xl, textAlign: 'center' },
  keyword: { color: C.inkAccent, fontWeight: '700' },
  count: {
    ...T.captionMedium,
    color: C.textSecondary,
    marginHorizontal: S.lg,
    marginVertical: S.sm,
  },
  rule: { backgroundColor: C.divider, height: 1, marginLeft: 68 },
});
