import { FlatList, StyleSheet, View } from 'react-native';
import { PickRow } from '@/components/contacts/pick-row';
import { SelectionButton } from '@/components/contacts/selection-button';
import { useContactPresence } from '@/components/contacts/use-contact-presence';
import { useSelection } from '@/components/contacts/use-selection';
import { BoundedCell } from '@/components/ui/boundary';
import { EmptyHint } from '@/components/ui/empty-hint';
import { Screen } from '@/components/ui/screen';
import { TextButton } from '@/components/ui/text-button';
import { type Translator, useT } from '@/i18n/i18n';
import { type Did, didHex } from '@/lib/did';
import { goBack } from '@/navigation/go-back';
import { type PeerPresence, peerPresenceLabel } from '@/services/store/peer-presence';
import { blockPeer, displayContactName, useContacts } from '@/state/contacts';
import { C, S } from '@/theme/tokens';

/** The list of contacts that can be blocked. */
export default function BlacklistAddScreen() {
  const t = useT();
  const contacts = useContacts();
  const candidates = contacts.filter(({ state }) => state !== 'blocked');
  const presence = useContactPresence(candidates.map(({ did }) => did));
  const { selection, toggle } = useSelection();
  const { length: n } = selection;

  function block(): void {
    for (const did of selection) blockPeer(did);
    goBack();
  }

  return (
    <Screen
      title="添加屏蔽用户"
      edges={['top', 'bottom']}
      left={<TextButton label="取消" color={C.textSlate} onPress={goBack} />}
      right={<TextButton label="完成" disabled={n === 0} onPress={block} />}
    >
      <FlatList
        data={candidates}
        keyExtractor={({ did }) => did}
        ItemSeparatorComponent={Rule}
        ListEmptyComponent={
          contacts.length === 0 ? (
            <EmptyHint style={styles.nobody}>还没有联系人，先去添加</EmptyHint>
          ) : null
        }
        CellRendererComponent={BoundedCell}
        renderItem={({ item }) => (
          <PickRow
            did={item.did}
            name={displayContactName(item)}
            {...presenceLine(t, item.did, presence.get(didHex(item.did)))}
            avatarRef={item.avatarRef}
            selected={selection.includes(item.did)}
            onPress={toggle}
          />
        )}
        style={styles.list}
      />
      <View style={styles.foot}>
        <SelectionButton label={t('屏蔽用户（{n}）', { n })} disabled={n === 0} onPress={block} />
      </View>
    </Screen>
  );
}

/** Shows whether the person is online, or their DID if that isn't known. */
function presenceLine(t: Translator, did: Did, seen?: PeerPresence) {
  const label = seen ? peerPresenceLabel(seen.coarse, seen.visible) : '';
  const isOnline = seen?.visible && seen.coarse === 'online';
  return {
    sub: label ? t(label) : didHex(did),
    subColor: isOnline ? C.success : C.textSecondary,
  };
}

const Rule = () => <View style={styles.rule} />;

const styles = StyleSheet.create({
  list: { flex: 1 },
  nobody: { marginHorizontal: S.xl, marginTop: 48 },
  rule: { backgroundColor: C.divider, height: 1, marginLeft: S.lg },
  foot: { paddingHorizontal: S.lg, paddingVertical: S.md },
});
