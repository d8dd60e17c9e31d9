import { useFocusEffect } from 'expo-router';
import { type ReactNode, useCallback, useState } from 'react';
import { FlatList, StyleSheet, View } from 'react-native';
import { AddBlockedRow } from '@/components/contacts/add-blocked-row';
import { BlockedUserRow, RULE_INSET } from '@/components/contacts/blocked-user-row';
import { PickRow } from '@/components/contacts/pick-row';
import { SelectionButton } from '@/components/contacts/selection-button';
import { useSelection } from '@/components/contacts/use-selection';
import { BoundedCell } from '@/components/ui/boundary';
import { Screen } from '@/components/ui/screen';
import { StateIllustration } from '@/components/ui/state-illustration';
import { SwipeRow } from '@/components/ui/swipe-row';
import { TextButton } from '@/components/ui/text-button';
import { Toast } from '@/components/ui/toast';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { Contact } from '@/services/contacts/contact-types';
import { refreshContactsFromStore } from '@/services/contacts/contacts-sync';
import { useAuth } from '@/state/chats';
import {
  displayContactName,
  unblockPeer,
  useContacts,
  useContactsLoadedFor,
} from '@/state/contacts';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, R, S } from '@/theme/tokens';

/** The people whom the user has blocked. Each can be unblocked here. */
export default function BlacklistScreen() {
  useFreshContacts();
  const blocked = useContacts().filter(({ state }) => state === 'blocked');
  const [isEditing, setEditing] = useState(false);
  const [toast, showToast] = useToast();

  function unblock(dids: readonly Did[]): void {
    for (const did of dids) unblockPeer(did);
    setEditing(false);
    showToast('已解除屏蔽', { duration: 2300 });
  }

  return (
    <>
      {blocked.length === 0 && <EmptyList />}
      {blocked.length > 0 && isEditing && (
        <EditList blocked={blocked} onUnblock={unblock} onDone={() => setEditing(false)} />
      )}
      {blocked.length > 0 && !isEditing && (
        <BlockedList blocked={blocked} onUnblock={unblock} onEdit={() => setEditing(true)} />
      )}
      <Toast {...toast} />
    </>
  );
}

/** Fetches the contacts, because another device may have blocked somebody. */
function useFreshContacts(): void {
  const { did } = useAuth();
  useFocusEffect(
    useCallback(() => {
      if (!did) return;
      refreshContactsFromStore(did).catch(
        logFailure('[blacklist] 打开名单时同步失败(保留本机缓存):'),
      );
    }, [did]),
  );
}

function EmptyList() {
  const isLoaded = useContactsLoadedFor(useAuth().did);
  return (
    <Screen title="屏蔽用户">
      <View style={styles.page}>
        <AddBlockedRow label="添加屏蔽用户" />
        {isLoaded && (
          <StateIllustration
            source={STATE_ILLUSTRATION.blockedEmpty}
            title="暂无屏蔽用户"
            style={styles.empty}
          />
        )}
      </View>
    </Screen>
  );
}

interface ListProps {
  blocked: readonly Contact[];
  onUnblock: (dids: readonly Did[]) => void;
}

function BlockedList({ blocked, onUnblock, onEdit }: ListProps & { onEdit: () => void }) {
  const [openRow, setOpenRow] = useState<Did>();
  return (
    <Screen title="屏蔽用户" right={<TextButton label="编辑" onPress={onEdit} />}>
      <FlatList
        data={blocked}
        keyExtractor={({ did }) => did}
        ListHeaderComponent={<AddBlockedRow label="添加屏蔽用户" />}
        ListHeaderComponentStyle={styles.header}
        CellRendererComponent={BoundedCell}
        renderItem={({ item, index }) => (
          <CardRow index={index} count={blocked.length} ruleInset={RULE_INSET}>
            <SwipeRow
              actions={[
                {
                  key: 'unblock',
                  label: '解除屏蔽',
                  color: C.danger,
                  onPress: () => onUnblock([item.did]),
                },
              ]}
              buttonWidth={88}
              open={openRow === item.did}
              onGrab={() => openRow !== item.did && setOpenRow(undefined)}
              onOpenChange={(open) => setOpenRow(open ? item.did : undefined)}
            >
              <BlockedUserRow
                did={item.did}
                name={displayContactName(item)}
                sub={didHex(item.did)}
                avatarRef={item.avatarRef}
              />
            </SwipeRow>
          </CardRow>
        )}
        contentContainerStyle={styles.list}
      />
    </Screen>
  );
}

function EditList({ blocked, onUnblock, onDone }: ListProps & { onDone: () => void }) {
  const t = useT();
  const { selection, toggle } = useSelection();
  const { length: n } = selection;
  return (
    <Screen
      title={t('已选 {n} 位', { n })}
      edges={['top', 'bottom']}
      left={<TextButton label="取消" color={C.textSlate} onPress={onDone} />}
      right={<TextButton label="完成" onPress={onDone} />}
    >
      <FlatList
        data={blocked}
        keyExtractor={({ did }) => did}
        CellRendererComponent={BoundedCell}
        renderItem={({ item, index }) => (
          <CardRow index={index} count={blocked.length} ruleInset={0}>
            <PickRow
              did={item.did}
              name={displayContactName(item)}
              sub={didHex(item.did)}
              avatarRef={item.avatarRef}
              selected={selection.includes(item.did)}
              onPress={toggle}
            />
          </CardRow>
        )}
        contentContainerStyle={styles.list}
        style={styles.shrinks}
      />
      <View style={styles.foot}>
        <SelectionButton
          label={t('解除屏蔽（{n}）', { n })}
          disabled={n === 0}
          onPress={() => onUnblock(selection)}
        />
      </View>
    </Screen>
  );
}

interface CardRowProps {
  index: number;
  count: number;
  ruleInset: number;
  children: ReactNode;
}

/**
 * One row of a white card. The card is made of single rows so that the list can draw only the
 * visible ones.
 */
function CardRow({ index, count, ruleInset, children }: CardRowProps) {
  return (
    <View style={[styles.card, index === 0 && styles.top, index === count - 1 && styles.bottom]}>
      {index > 0 && <View style={[styles.rule, { marginLeft: ruleInset }]} />}
      {children}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1, paddingHorizontal: S.lg, paddingTop: S.sm },
  empty: { marginTop: S.xxl },
  list: { paddingBottom: S.xl, paddingHorizontal: S.lg, paddingTop: S.sm },
  shrinks: { flexGrow: 0, flexShrink: 1 },
  header: { marginBottom: S.lg },
  card: { backgroundColor: C.white, overflow: 'hidden' },
  top: { borderTopLeftRadius: R.lg, borderTopRightRadius: R.lg },
  bottom: { borderBottomLeftRadius: R.lg, borderBottomRightRadius: R.lg },
  rule: { backgroundColor: C.divider, height: 1 },
  foot: { paddingBottom: S.lg, paddingHorizontal: S.lg },
});
