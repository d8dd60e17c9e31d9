import { router } from 'expo-router';
import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import {
  IconMemberAdd23,
  IconMessage24,
  IconNewGroup23,
  IconPrivacyGroup24,
} from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Spinner } from '@/components/ui/spinner';
import { usePersonAvatar } from '@/hooks/use-person';
import { contactLines } from '@/lib/contacts/contact-lines';
import type { NewChatAction, NewChatItem } from '@/lib/contacts/new-chat-items';
import { type Did, shortDid } from '@/lib/did';
import { personName } from '@/lib/person-name';
import { C, FontFamily, S, T } from '@/theme/tokens';
import { PersonRow } from './person-row';
import { SearchResultRow } from './search-result-row';

interface Props {
  item: NewChatItem;
  isChecking: boolean;
  onStartByDid: (did: Did) => void;
  onStart: (did: Did, name?: string) => void;
}

export function NewChatRow({ item, isChecking, onStartByDid, onStart }: Props) {
  switch (item.kind) {
    case 'action':
      return <ActionRow {...ACTIONS[item.action]} />;
    case 'divider':
      return <View style={styles.divider} />;
    case 'header':
      return (
        <AppText role="heading" style={styles.header}>
          {item.title}
        </AppText>
      );
    case 'hint':
      return <EmptyHint style={styles.hint}>全局搜索需至少 5 个字符</EmptyHint>;
    case 'loading':
      return <EmptyHint style={styles.hint}>搜索中…</EmptyHint>;
    case 'startdid':
      return (
        <StartRow did={item.did} isChecking={isChecking} onPress={() => onStartByDid(item.did)} />
      );
    case 'contact': {
      const { did, remark, avatarRef } = item.contact;
      const { title, sub } = contactLines(item.contact);
      const start = () => onStart(did, remark);
      return (
        <SearchResultRow did={did} name={title} sub={sub} avatarRef={avatarRef} onPress={start} />
      );
    }
    case 'global': {
      const { did, nickname, username, avatarRef } = item.card;
      return (
        <SearchResultRow
          did={did}
          name={personName({ nickname, username }, shortDid(did))}
          sub={shortDid(did)}
          avatarRef={avatarRef}
          onPress={() => onStart(did)}
        />
      );
    }
  }
}

interface Action {
  label: string;
  icon: ReactNode;
  open: () => void;
  isLast?: boolean;
}

const ACTIONS: Record<NewChatAction, Action> = {
  group: {
    label: '新建群组',
    icon: <IconNewGroup23 color={C.inkAccent} />,
    open: () => router.replace('/group-new'),
  },
  private: {
    label: '新建隐私群',
    icon: <IconPrivacyGroup24 color={C.inkAccent} />,
    open: () => router.replace({ pathname: '/group-new-meta', params: { priv: '1' } }),
  },
  contact: {
    label: '新建联系人',
    icon: <IconMemberAdd23 color={C.inkAccent} />,
    open: () => router.replace('/contact-add'),
    isLast: true,
  },
};

function ActionRow({ label, icon, open, isLast }: Action) {
  return (
    <Pressable
      role="button"
      onPress={open}
      style={({ pressed }) => [styles.action, pressed && styles.pressed]}
    >
      <View style={styles.icon}>{icon}</View>
      <AppText numberOfLines={1} style={styles.label}>
        {label}
      </AppText>
      {!isLast && <View style={styles.rule} />}
    </Pressable>
  );
}

function StartRow({
  did,
  isChecking,
  onPress,
}: {
  did: Did;
  isChecking: boolean;
  onPress: () => void;
}) {
  return (
    <PersonRow avatar={usePersonAvatar(did)} aria-busy={isChecking} onPress={onPress}>
      <View style={styles.texts}>
        <AppText numberOfLines={1} style={styles.label}>
          发起聊天
        </AppText>
        <AppText raw numberOfLines={1} style={styles.did}>
          {shortDid(did)}
        </AppText>
      </View>
      {isChecking ? <Spinner /> : <IconMessage24 color={C.inkAccent} />}
    </PersonRow>
  );
}

const styles = StyleSheet.create({
  action: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: 56,
    paddingHorizontal: S.lg,
  },
  icon: { alignItems: 'center', width: 24 },
  label: { ...T.itemTitle, color: C.ink },
  rule: {
    backgroundColor: C.divider,
    bottom: 0,
    height: 1,
    left: 52,
    position: 'absolute',
    right: 0,
  },
  pressed: { backgroundColor: C.bgPage },
  divider: { backgroundColor: C.bgPage, height: 13 },
  header: {
    ...T.captionMedium,
    color: C.textSecondary,
    paddingBottom: S.xs,
    paddingHorizontal: S.lg,
    paddingTop: S.md,
  },
  hint: { marginVertical: S.xl },
  texts: { flex: 1, gap: S.xxs, minWidth: 0 },
  did: { ...T.tinyMono, color: C.textSecondary, fontFamily: FontFamily.monoRegular },
});
