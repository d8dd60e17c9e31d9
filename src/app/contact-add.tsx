import { router } from 'expo-router';
import { useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { IdentityHitRow } from '@/components/contacts/identity-hit-row';
import { RouteSheet } from '@/components/contacts/route-sheet';
import { useIdentitySearch } from '@/components/contacts/use-identity-search';
import { IconQrcode24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { Boundary } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { SearchField } from '@/components/ui/search-field';
import { Toast } from '@/components/ui/toast';
import { NOTICE_MS, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { IDENTITY_SEARCH_MIN } from '@/lib/contacts/new-chat-items';
import { type Did, didHex, typedDid } from '@/lib/did';
import type { NameCard } from '@/services/name/name-gateway';
import { addConversation, useAuth } from '@/state/chats';
import { getContact } from '@/state/contacts';
import { C, S, T } from '@/theme/tokens';

const SHEET_SHARE = 818 / 874;

/** Finds a person by username or DID, to add them or to write to them. */
export default function ContactAddScreen() {
  const [text, setText] = useState('');
  const query = text.trim();
  const { hits, ...search } = useIdentitySearch(query);
  const did = typedDid(query);
  const typed: NameCard[] = did ? [{ did }] : [];
  const [toast, showToast] = useToast(NOTICE_MS);
  const refuse = (reason: string) => showToast(reason, { kind: 'err' });
  const { did: own } = useAuth();

  function pick(did: Did): void {
    const contact = getContact(did);
    if (didHex(did) === didHex(own)) refuse('不能添加自己');
    else if (contact?.state === 'blocked') refuse('已屏蔽,需先在资料页解除');
    else if (contact) {
      router.replace({ pathname: '/chat/[id]', params: { id: addConversation(did) } });
    } else router.replace({ pathname: '/contact-confirm', params: { did, from: 'add' } });
  }

  return (
    <>
      <RouteSheet title="新建联系人" share={SHEET_SHARE}>
        <SearchField
          autoFocus
          value={text}
          onChangeText={setText}
          placeholder="搜索 DID / 用户名"
          style={styles.search}
        />
        <ScrollView keyboardShouldPersistTaps="handled">
          {query === '' && <ScanRow />}
          <Results query={query} rows={hits.length > 0 ? hits : typed} {...search} onPick={pick} />
        </ScrollView>
      </RouteSheet>
      <Toast {...toast} />
    </>
  );
}

interface ResultsProps {
  query: string;
  rows: readonly NameCard[];
  isSearching: boolean;
  /** Whether the server couldn't be reached or has refused the search. */
  hasFailed: boolean;
  onPick: (did: Did) => void;
}

function Results({ query, rows, isSearching, hasFailed, onPick }: ResultsProps) {
  const t = useT();
  if (query === '') return null;
  if (rows.length > 0) {
    return rows.map((card, index) => (
      <Boundary key={card.did} value={card}>
        <IdentityHitRow
          did={card.did}
          username={card.username}
          avatarRef={card.avatarRef}
          query={query}
          isLast={index === rows.length - 1}
          onPress={() => onPick(card.did)}
        />
      </Boundary>
    ));
  }

  function reason(): string {
    const missing = IDENTITY_SEARCH_MIN - query.length;
    if (missing > 0) return t('再输入 {length} 个字符开始搜索', { length: missing });
    if (isSearching) return '搜索中…';
    if (hasFailed) return '网络错误，请重试';
    if (/^(did:|0x)/i.test(query)) return '未找到该身份。';
    return t('没有找到 "{q}" 的相关结果。', { q: query });
  }

  return <EmptyHint style={styles.hint}>{reason()}</EmptyHint>;
}

function ScanRow() {
  return (
    <Pressable
      role="button"
      onPress={() => router.replace('/contact-scan')}
      style={({ pressed }) => [styles.scan, pressed && styles.pressed]}
    >
      <View style={styles.scanIcon}>
        <IconQrcode24 color={C.inkAccent} />
      </View>
      <AppText style={styles.scanLabel}>通过二维码添加</AppText>
    </Pressable>
  );
}

const styles = StyleSheet.create({
  search: { marginBottom: S.sm, marginHorizontal: S.lg },
  hint: { marginHorizontal: S.xl, marginTop: S.xxl },
  scan: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 68,
    paddingHorizontal: S.lg,
  },
  scanIcon: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: 22,
    height: 44,
    justifyContent: 'center',
    width: 44,
  },
  scanLabel: { ...T.itemTitle, color: C.ink, flex: 1 },
  pressed: { backgroundColor: C.bgPage },
});
