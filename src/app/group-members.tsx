import { router } from 'expo-router';
import { useRef, useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { requireGroupMembership } from '@/components/groups/group-membership-gate';
import { useGroup } from '@/components/groups/hooks/use-group';
import { KickMemberSheet } from '@/components/groups/manage/kick-member-sheet';
import { MemberRow } from '@/components/groups/manage/member-row';
import { NO_NEW_KEY, removalFailure } from '@/components/groups/removal-failure';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Screen } from '@/components/ui/screen';
import { SearchField } from '@/components/ui/search-field';
import { TextButton } from '@/components/ui/text-button';
import { Toast } from '@/components/ui/toast';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { type Box, usePageLayer } from '@/hooks/use-page-layer';
import { usePersonNameResolver } from '@/hooks/use-person';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { LONG_FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { bodyOf, type Did } from '@/lib/did';
import { hasCode, messageOf } from '@/lib/errors';
import { groupMemberRows } from '@/lib/groups/group-member-rows';
import { goBack } from '@/navigation/go-back';
import { searchedList } from '@/platform/input/keyboard';
import { removeMember } from '@/services/groups/group-ui-commands';
import { addConversation, appendSystemMessage, useAuth } from '@/state/chats';
import { getGroupMembers, useGroupMembers } from '@/state/groups';
import { C, S } from '@/theme/tokens';

/** The list of a group's members. The owner can remove members. */
function GroupMembersScreen() {
  const t = useT();
  const conversation = useRouteConversation();
  const { did: own } = useAuth();
  const { groupId, isOwner } = useGroup(conversation);
  const [search, setSearch] = useState('');
  const rows = groupMemberRows(useGroupMembers(groupId), search, usePersonNameResolver());
  const list = useRef<FlatList<(typeof rows)[number]>>(null);
  const { layer, locate } = usePageLayer();
  const [leaving, setLeaving] = useState<{ did: Did; row: Box | null }>();
  const [toast, showToast] = useToast();
  const tellFailure = useFailureNotice('移出群聊', showToast);
  const id = conversation?.id ?? '';

  function open(did: Did): void {
    const params = { sourceGroupConversation: id };
    if (isSame(did, own)) router.push({ pathname: '/profile', params });
    else {
      router.push({ pathname: '/contact/[id]', params: { ...params, id: addConversation(did) } });
    }
  }

  async function remove(did: Did, name: string): Promise<void> {
    setLeaving(undefined);
    try {
      await removeMember(groupId, did);
      appendSystemMessage(id, t('已将「{name}」移出群聊', { name }));
    } catch (error) {
      console.warn('[group-members] 移出失败:', messageOf(error));
      // If the member was removed, and only sending the new key to the others failed, the user
      // isn't told: that is repeated automatically.
      const isMember = getGroupMembers(groupId).some(({ memberRef }) => isSame(memberRef, did));
      if (isMember || hasCode(error, NO_NEW_KEY)) tellFailure(removalFailure(error), LONG_FAILURE);
    }
  }

  return (
    <View ref={layer} style={styles.page}>
      <Screen
        title="群成员"
        edges={['top', 'bottom']}
        right={<TextButton label="完成" onPress={goBack} />}
      >
        <SearchField
          value={search}
          onChangeText={(text) => {
            setSearch(text);
            list.current?.scrollToOffset({ offset: 0, animated: false });
          }}
          placeholder="搜索成员"
          style={styles.search}
        />
        <FlatList
          ref={list}
          data={rows}
          keyExtractor={({ memberRef }) => memberRef}
          {...searchedList}
          windowSize={5}
          CellRendererComponent={BoundedCell}
          renderItem={({ item, index }) => {
            const { memberRef: did, role } = item;
            const isMe = isSame(did, own);
            const canRemove = isOwner && !isMe && role !== 'owner';
            return (
              <MemberRow
                member={item}
                isMe={isMe}
                isLast={index === rows.length - 1}
                onOpen={() => open(did)}
                onMenu={
                  canRemove
                    ? (row) => locate(row, (box) => setLeaving({ did, row: box }))
                    : undefined
                }
              />
            );
          }}
          ListEmptyComponent={
            <EmptyHint style={styles.hint}>{search.trim() ? '无匹配成员' : '暂无成员'}</EmptyHint>
          }
        />
      </Screen>
      {leaving && (
        <KickMemberSheet
          {...leaving}
          onConfirm={(name) => remove(leaving.did, name)}
          onClose={() => setLeaving(undefined)}
        />
      )}
      <Toast {...toast} />
    </View>
  );
}

export default requireGroupMembership(GroupMembersScreen, 'id');

const isSame = (one: Did, other: Did): boolean => bodyOf(one) === bodyOf(other);

const styles = StyleSheet.create({
  page: { backgroundColor: C.white, flex: 1 },
  search: { marginBottom: S.sm, marginHorizontal: S.lg, marginTop: S.xs },
  hint: { marginTop: 48 },
});
