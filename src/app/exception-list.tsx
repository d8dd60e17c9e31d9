import { FlatList, StyleSheet, View } from 'react-native';
import { ContactPickRow } from '@/components/contacts/pick-row';
import { useSelection } from '@/components/contacts/use-selection';
import { IconSocial24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { Screen } from '@/components/ui/screen';
import { TextButton } from '@/components/ui/text-button';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { PRIVACY_FIELDS, type PrivacyRule, privacyRuleOf } from '@/lib/privacy-item-text';
import { goBack } from '@/navigation/go-back';
import { showAlert } from '@/platform/alert';
import { useAuth } from '@/state/chats';
import { useContacts, useContactsLoadedFor } from '@/state/contacts';
import { updatePrivacyPrefs, usePrivacyPrefs } from '@/state/privacy-prefs';
import { C, R, S, T } from '@/theme/tokens';

/** The people whom a privacy rule allows, if the user has limited it to chosen people. */
export default function ExceptionListScreen() {
  const { list } = PRIVACY_FIELDS[privacyRuleOf(useRouteParams<'field'>().field)];
  const { prefs, loaded } = usePrivacyPrefs();
  // Saving is disabled until the list has been loaded, because it would store an empty one.
  return <AllowList key={`${loaded}`} list={list} stored={prefs[list]} canSave={loaded} />;
}

interface Props {
  list: (typeof PRIVACY_FIELDS)[PrivacyRule]['list'];
  /**
   * The people whom the privacy rule allows so far. Those who are no longer contacts stay on the
   * list.
   */
  stored: readonly Did[];
  canSave: boolean;
}

function AllowList({ list, stored, canSave }: Props) {
  const t = useT();
  const { selection, toggle } = useSelection({ initial: stored });
  const contacts = useContacts().filter(({ state }) => state !== 'blocked');
  const isLoaded = useContactsLoadedFor(useAuth().did);

  async function save(): Promise<void> {
    goBack();
    const isSaved = await updatePrivacyPrefs({ [list]: selection });
    // The failure is shown in an alert rather than a toast, because the page has already closed.
    if (!isSaved) showAlert(t('保存失败，请重试'), undefined, [{ label: t('好') }]);
  }

  return (
    <Screen
      title="选择允许的人"
      edges={['top', 'bottom']}
      right={<TextButton label="完成" disabled={!canSave} onPress={save} />}
    >
      <AppText role="status" style={styles.count}>
        {t('已选 {n} 人', { n: selection.length })}
      </AppText>
      {contacts.length === 0 ? (
        isLoaded && <Nobody />
      ) : (
        <FlatList
          data={contacts}
          keyExtractor={({ did }) => did}
          ItemSeparatorComponent={Rule}
          CellRendererComponent={BoundedCell}
          renderItem={({ item }) => (
            <ContactPickRow
              contact={item}
              selected={selection.includes(item.did)}
              onPress={toggle}
            />
          )}
          style={styles.list}
          contentContainerStyle={styles.card}
        />
      )}
    </Screen>
  );
}

const Nobody = () => (
  <View style={styles.empty}>
    <View style={styles.disc}>
      <IconSocial24 size={32} color={C.inkAccent} />
    </View>
    <AppText role="heading" style={styles.title}>
      还没有联系人
    </AppText>
    <AppText style={styles.hint}>添加联系人后可加入名单</AppText>
  </View>
);

const Rule = () => <View style={styles.rule} />;

const styles = StyleSheet.create({
  count: {
    ...T.caption,
    color: C.textSecondary,
    paddingBottom: S.sm,
    paddingHorizontal: S.xl,
    paddingTop: S.xs,
  },
  list: { flex: 1, paddingHorizontal: S.lg },
  card: { backgroundColor: C.white, borderRadius: R.lg, marginBottom: S.lg, overflow: 'hidden' },
  rule: { backgroundColor: C.divider, height: 1, marginHorizontal: S.lg },
  empty: { alignItems: 'center', flex: 1, gap: S.sm, justifyContent: 'center', padding: S.xl },
  disc: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    borderRadius: R.pill,
    height: 72,
    justifyContent: 'center',
    marginBottom: S.sm,
    width: 72,
  },
  title: { ...T.itemTitle, color: C.ink, textAlign: 'center' },
  hint: { ...T.caption, color: C.textSecondary, textAlign: 'center' },
});
