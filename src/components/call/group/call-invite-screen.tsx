import { SectionList, StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ConferenceInviteRow } from '@/components/call/conference/conference-invite-row';
import { useContactPresence } from '@/components/contacts/use-contact-presence';
import { IconChevronLeft24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { BoundedCell } from '@/components/ui/boundary';
import { useT } from '@/i18n/i18n';
import { type Did, didHex } from '@/lib/did';
import { groupByInitial, INDEX_LETTERS } from '@/lib/name-initial';
import { goBack } from '@/navigation/go-back';
import { Pressable } from '@/platform/views/pressable';
import { callActions, useCallState } from '@/services/call/device-store/call-store';
import { peerPresenceLabel } from '@/services/store/peer-presence';
import { displayContactName, useContacts } from '@/state/contacts';
import { CallMetrics, ConfColors, ConfMetrics } from '@/theme/call-design';
import { S, T } from '@/theme/tokens';

/** Invites another person to the running call. */
export function CallInviteScreen() {
  const t = useT();
  const { top, bottom } = useSafeAreaInsets();
  const { meetingId } = useCallState();
  const contacts = useContacts();
  const presence = useContactPresence(contacts.map(({ did }) => did));

  function pick(did: Did): void {
    if (!meetingId) return;
    void callActions.addParticipant(meetingId, did);
    goBack();
  }

  return (
    <View style={[styles.page, { paddingTop: top + CallMetrics.topBarOffset }]}>
      <View style={styles.header}>
        <Pressable
          role="button"
          aria-label={t('返回')}
          hitSlop={S.md}
          onPress={goBack}
          style={styles.back}
        >
          <IconChevronLeft24 color={ConfColors.text} />
        </Pressable>
        <AppText role="heading" style={styles.title}>
          联系人
        </AppText>
      </View>
      <SectionList
        sections={groupByInitial(contacts, displayContactName)}
        keyExtractor={({ did }) => did}
        stickySectionHeadersEnabled={false}
        contentContainerStyle={{ paddingBottom: bottom + S.xl }}
        renderSectionHeader={({ section }) => (
          <AppText raw style={styles.letter}>
            {section.title}
          </AppText>
        )}
        CellRendererComponent={BoundedCell}
        renderItem={({ item }) => {
          const seen = presence.get(didHex(item.did));
          const sub = seen && t(peerPresenceLabel(seen.coarse, seen.visible));
          return (
            <ConferenceInviteRow
              invitee={{
                did: item.did,
                name: displayContactName(item),
                sub: sub || shown(item.did),
              }}
              invited={false}
              label="邀请 {name} 加入通话"
              onPress={() => pick(item.did)}
            />
          );
        }}
      />
      <View aria-hidden style={[styles.index, { top: top + 100 }]}>
        {INDEX_LETTERS.map((letter) => (
          <AppText raw key={letter} style={styles.indexLetter}>
            {letter}
          </AppText>
        ))}
      </View>
    </View>
  );
}

/** Shortens a person's DID. The row shows it if the time when they were last online is unknown. */
function shown(did: Did): string {
  const body = didHex(did);
  return body.length > 20 ? `${body.slice(0, 14)}…${body.slice(-10)}` : body;
}

const styles = StyleSheet.create({
  page: { backgroundColor: ConfColors.bg, flex: 1 },
  header: { alignItems: 'center', height: 44, justifyContent: 'center' },
  back: { left: ConfMetrics.padH, position: 'absolute' },
  title: { ...T.itemTitle, color: ConfColors.text },
  letter: {
    ...T.hint,
    backgroundColor: 'rgba(21,21,21,0.95)',
    color: '#5A6472',
    marginVertical: S.sm,
    paddingHorizontal: ConfMetrics.padH,
    paddingVertical: 6,
  },
  index: { pointerEvents: 'none', position: 'absolute', right: 5, width: 20 },
  indexLetter: { color: '#483F61', fontSize: 11, lineHeight: 18, textAlign: 'center' },
});
