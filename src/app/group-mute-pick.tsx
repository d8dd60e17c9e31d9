import { useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { PickRow } from '@/components/contacts/pick-row';
import { useSelection } from '@/components/contacts/use-selection';
import { changeFailure } from '@/components/groups/change-failure';
import { useGroup } from '@/components/groups/hooks/use-group';
import { MuteDurationSheet } from '@/components/groups/manage/mute-duration-sheet';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Screen, ScreenMessageText } from '@/components/ui/screen';
import { SearchField } from '@/components/ui/search-field';
import { Toast } from '@/components/ui/toast';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { usePersonAvatar, usePersonNameResolver } from '@/hooks/use-person';
import { useRouteConversation } from '@/hooks/use-route-conversation';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { bodyOf, type Did, shortDid } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { groupMemberRows } from '@/lib/groups/group-member-rows';
import { useFrontScreen } from '@/navigation/front-screen';
import { goBack } from '@/navigation/go-back';
import { searchedList } from '@/platform/input/keyboard';
import { isMuteActive, untilFromDuration } from '@/services/groups/device-store/group-mute-rules';
import { setGroupMuteMember } from '@/services/groups/normal/normal-group-service';
import { useAuth } from '@/state/chats';
import { useGroupMembers } from '@/state/groups';
import { S } from '@/theme/tokens';

/** Lets the owner of a group choose members to mute, and for how long. */
export default function GroupMutePickScreen() {
  const { groupId, isPrivate, isOwner, isReady } = useGroup(useRouteConversation());
  const mayMute = isOwner && !isPrivate;
  return (
    <Screen title="选择成员" edges={['top', 'bottom']}>
      {mayMute && <Picker groupId={groupId} />}
      {isReady && !mayMute && <ScreenMessageText>只有群主可以设置群禁言</ScreenMessageText>}
    </Screen>
  );
}

function Picker({ groupId }: { groupId: string }) {
  const t = useT();
  const nameOf = usePersonNameResolver();
  const { ifInFront } = useFrontScreen();
  const [search, setSearch] = useState('');
  const candidates = useCandidates(groupId, search);
  const { selection, toggle } = useSelection();
  const [isAsking, setAsking] = useState(false);
  const [isBusy, setBusy] = useState(false);
  const [toast, showToast] = useToast();
  const tellFailure = useFailureNotice('群禁言', showToast);
  const { length } = selection;

  async function mute(ms: number): Promise<void> {
    setAsking(false);
    setBusy(true);
    const until = untilFromDuration(ms);
    let failure: string | undefined;
    for (const did of selection) {
      await setGroupMuteMember(groupId, did, until).then(
        () => toggle(did),
        (error) => {
          failure = changeFailure(error);
          logFailure(`[group-mute-pick] 禁言失败 member=${shortDid(did)}`)(error);
        },
      );
    }
    setBusy(false);
    if (failure) tellFailure(failure);
    else ifInFront(goBack);
  }

  return (
    <>
      <SearchField
        value={search}
        onChangeText={setSearch}
        placeholder="搜索"
        accessibilityLabel="搜索成员"
        style={styles.search}
      />
      <FlatList
        data={candidates}
        keyExtractor={(did) => did}
        {...searchedList}
        CellRendererComponent={BoundedCell}
        renderItem={({ item: did }) => (
          <Candidate
            did={did}
            name={nameOf(did)}
            selected={selection.includes(did)}
            onPress={toggle}
          />
        )}
        ListEmptyComponent={
          <EmptyHint style={styles.nobody}>
            {search ? '没有匹配的成员' : '没有可禁言的成员'}
          </EmptyHint>
        }
        style={styles.list}
      />
      <View style={styles.foot}>
        <PrimaryButton
          label="继续"
          disabled={length === 0}
          loading={isBusy}
          variant={length === 0 ? 'muted' : 'solid'}
          onPress={() => setAsking(true)}
        />
      </View>
      <MuteDurationSheet
        visible={isAsking}
        memberName={length === 1 ? nameOf(selection[0]) : t('{length} 人', { length })}
        onPick={mute}
        onClose={() => setAsking(false)}
      />
      <Toast {...toast} />
    </>
  );
}

/** The members who aren't muted, without the owner, filtered by name or DID. */
function useCandidates(groupId: string, search: string): Did[] {
  const { did: own } = useAuth();
  const nameOf = usePersonNameResolver();
  return groupMemberRows(useGroupMembers(groupId), search, nameOf)
    .filter(({ muteUntil }) => !isMuteActive(muteUntil))
    .map(({ memberRef }) => memberRef)
    .filter((did) => bodyOf(did) !== bodyOf(own));
}

interface CandidateProps {
  did: Did;
  name: string;
  selected: boolean;
  onPress: (did: Did) => void;
}

function Candidate({ did, name, ...props }: CandidateProps) {
  const { avatarRef } = usePersonAvatar(did);
  const sub = name === shortDid(did) ? '' : shortDid(did);
  return <PickRow did={did} name={name} sub={sub} avatarRef={avatarRef ?? undefined} {...props} />;
}

const styles = StyleSheet.create({
  search: { marginBottom: S.sm, marginHorizontal: S.lg, marginTop: S.xs },
  list: { flex: 1 },
  nobody: { marginTop: 48 },
  foot: { paddingHorizontal: S.lg, paddingVertical: S.md },
});
