import { router } from 'expo-router';
import { memo } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { CONTACT_ROW_H } from '@/lib/contacts/contact-sections';
import type { Contact } from '@/services/contacts/contact-types';
import { usePeerAvatarRef } from '@/services/contacts/peer-profiles';
import { type PeerPresence, peerPresenceLabel } from '@/services/store/peer-presence';
import { addConversation } from '@/state/chats';
import { displayContactName } from '@/state/contacts';
import { C, S, T } from '@/theme/tokens';

interface Props {
  contact: Contact;
  presence?: PeerPresence;
}

/** A contact in the list. Pressing it opens the conversation. */
export const Row = memo(({ contact, presence }: Props) => {
  const avatarRef = usePeerAvatarRef(contact.did);
  const isOnline = presence?.visible && presence.coarse === 'online';
  const label = presence && peerPresenceLabel(presence.coarse, presence.visible);

  function open(): void {
    const id = addConversation(contact.did, contact.remark);
    router.push({ pathname: '/chat/[id]', params: { id } });
  }

  return (
    <Pressable
      role="button"
      onPress={open}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <Avatar did={contact.did} size={48} avatarRef={avatarRef} />
      <View style={styles.texts}>
        <AppText raw numberOfLines={1} style={styles.name}>
          {displayContactName(contact)}
        </AppText>
        {label ? (
          <AppText numberOfLines={1} style={[styles.presence, isOnline && styles.online]}>
            {label}
          </AppText>
        ) : null}
      </View>
    </Pressable>
  );
});

const styles = StyleSheet.create({
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.md,
    height: CONTACT_ROW_H,
    paddingHorizontal: 20,
  },
  pressed: { backgroundColor: C.surfaceLilacSoft },
  texts: { flex: 1, gap: S.xs, minWidth: 0 },
  name: { ...T.itemTitle, color: C.ink },
  presence: { ...T.caption, color: C.textTertiary },
  online: { color: C.success },
});
