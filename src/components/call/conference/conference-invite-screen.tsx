import { useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { SafeAreaView } from 'react-native-safe-area-context';
import { IconConfBack24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Toast } from '@/components/ui/toast';
import { useRouteParams } from '@/hooks/use-route-params';
import { FAILURE, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { goBack } from '@/navigation/go-back';
import { Pressable } from '@/platform/views/pressable';
import { inviteToConference } from '@/services/conference/conference-control';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { R, S } from '@/theme/tokens';
import { ConferenceInviteRow } from './conference-invite-row';
import { useConferenceInvitees } from './hooks/use-conference-invitees';

const TABS = {
  group: { label: '群成员', empty: '群成员都已在会议中' },
  contact: { label: '联系人', empty: '还没有可邀请的联系人' },
} as const;
type Tab = keyof typeof TABS;

/** Invites people to the running meeting. One press on a person is enough. */
export function ConferenceInviteScreen() {
  const t = useT();
  const { groupId = '' } = useRouteParams<'groupId'>();
  const [tab, setTab] = useState<Tab>('group');
  const [invited, setInvited] = useState<ReadonlySet<Did>>(new Set());
  const [toast, showToast] = useToast();
  const invitees = useConferenceInvitees(groupId);

  async function invite(did: Did): Promise<void> {
    setInvited((before) => new Set(before).add(did));
    if (await inviteToConference(did, tab === 'group' ? 'group' : 'direct')) return;
    setInvited((before) => new Set([...before].filter((other) => other !== did)));
    showToast('邀请发送失败，请重试', FAILURE);
  }

  return (
    <SafeAreaView edges={['top', 'bottom']} style={styles.page}>
      <View style={styles.header}>
        <Pressable
          role="button"
          aria-label={t('返回')}
          hitSlop={S.sm}
          onPress={goBack}
          style={styles.back}
        >
          <IconConfBack24 color={ConfColors.text} />
        </Pressable>
        <Tabs value={tab} onChange={setTab} />
      </View>
      <FlatList
        data={invitees[tab]}
        keyExtractor={({ did }) => did}
        CellRendererComponent={BoundedCell}
        renderItem={({ item }) => (
          <ConferenceInviteRow
            invitee={item}
            invited={invited.has(item.did)}
            onPress={() => void invite(item.did)}
          />
        )}
        ListEmptyComponent={<EmptyHint style={styles.empty}>{TABS[tab].empty}</EmptyHint>}
      />
      <Toast {...toast} />
    </SafeAreaView>
  );
}

const Tabs = ({ value, onChange }: { value: Tab; onChange: (tab: Tab) => void }) => (
  <View role="tablist" style={styles.tabs}>
    {(Object.keys(TABS) as Tab[]).map((tab) => (
      <Pressable
        key={tab}
        role="tab"
        aria-selected={tab === value}
        onPress={() => onChange(tab)}
        style={[styles.tab, tab === value && styles.shownTab]}
      >
        <AppText style={[styles.tabLabel, tab === value && styles.shownLabel]}>
          {TABS[tab].label}
        </AppText>
      </Pressable>
    ))}
  </View>
);

const styles = StyleSheet.create({
  page: { backgroundColor: ConfColors.bg, flex: 1 },
  header: { alignItems: 'center', height: 56, justifyContent: 'center', marginBottom: S.md },
  back: { left: ConfMetrics.padH, position: 'absolute' },
  tabs: {
    backgroundColor: ConfColors.card,
    borderRadius: R.pill,
    flexDirection: 'row',
    padding: 3,
  },
  tab: { borderRadius: R.pill, paddingHorizontal: S.lg, paddingVertical: S.sm },
  shownTab: { backgroundColor: ConfColors.ctlOff },
  tabLabel: {
    color: ConfColors.subText,
    fontSize: ConfMetrics.segText.size,
    lineHeight: ConfMetrics.segText.lh,
  },
  shownLabel: { color: ConfColors.text, fontWeight: '600' },
  empty: { color: ConfColors.subText, marginTop: 48 },
});
