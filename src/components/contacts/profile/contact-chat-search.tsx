import { useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { HitList } from '@/components/search/hit-list';
import { SearchBar } from '@/components/search/search-bar';
import { GlobalSearchRow } from '@/components/search/search-rows';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Screen } from '@/components/ui/screen';
import { useCover } from '@/hooks/use-cover';
import { useMessageSearch } from '@/hooks/use-message-search';
import { usePersonAvatar } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { formatListTime } from '@/lib/time-format';
import type { Conversation, MessageSearchHit } from '@/services/chat/chat-records';
import { useAuth } from '@/state/chats';
import { C, S } from '@/theme/tokens';

const HITS_MAX = 80;

interface Props {
  conversation: Conversation;
  /** The other person's name. */
  name: string;
  onClose: () => void;
  onPick: (hit: MessageSearchHit) => void;
}

/** A page above the profile that searches the messages with this person. */
export function ContactChatSearch({ conversation, name, onClose, onPick }: Props) {
  const t = useT();
  const [text, setText] = useState('');
  const keyword = text.trim();
  const found = useMessageSearch(keyword, {
    limit: HITS_MAX,
    conversationId: conversation.id,
    failureText: '[contact-search] search failed:',
  });

  function body() {
    if (!keyword) {
      return <EmptyHint style={styles.tip}>输入关键词，搜索与 TA 的聊天记录</EmptyHint>;
    }
    // Shows nothing until the results for the present text have arrived.
    if (found?.keyword !== keyword) return null;
    const { hits } = found;
    if (hits.length === 0) {
      return (
        <EmptyHint style={styles.tip}>
          {t('没有找到 “{csq}” 的相关消息', { csq: keyword })}
        </EmptyHint>
      );
    }
    return (
      <HitList
        hits={hits}
        name={name}
        renderHit={(hit) => (
          <Hit
            hit={hit}
            keyword={keyword}
            peer={{ did: conversation.did, name }}
            onPress={() => onPick(hit)}
          />
        )}
      />
    );
  }

  return (
    <View ref={useCover()} accessibilityViewIsModal style={styles.page}>
      <Screen>
        <SearchBar
          value={text}
          onChangeText={setText}
          placeholder="搜索聊天记录"
          onCancel={onClose}
        />
        {body()}
      </Screen>
    </View>
  );
}

interface HitProps {
  hit: MessageSearchHit;
  keyword: string;
  peer: { did: Did; name: string };
  onPress: () => void;
}

function Hit({ hit: { fromMe, searchText, isFile, text, ts }, keyword, peer, onPress }: HitProps) {
  const t = useT();
  const { did: own } = useAuth();
  return (
    <GlobalSearchRow
      avatar={<HitAvatar did={fromMe ? own : peer.did} />}
      title={fromMe ? t('我') : peer.name}
      subtitle={searchText || text}
      highlight={keyword}
      isFile={isFile}
      trailing={formatListTime(ts)}
      onPress={onPress}
    />
  );
}

function HitAvatar({ did }: { did: Did }) {
  return <Avatar {...usePersonAvatar(did)} size={40} />;
}

const styles = StyleSheet.create({
  page: { ...StyleSheet.absoluteFill, backgroundColor: C.bgPage },
  tip: { marginHorizontal: S.xl, marginTop: 48 },
});
