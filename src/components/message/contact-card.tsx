import { router } from 'expo-router';
import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { usePersonAvatar } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import { contactLines } from '@/lib/contacts/contact-lines';
import type { Did } from '@/lib/did';
import type { ContactCardPayload } from '@/services/chat/codecs/cards';
import { usePeerCard } from '@/services/contacts/peer-profiles';
import { addConversation, authSnapshot } from '@/state/chats';
import { C, R, S } from '@/theme/tokens';
import { MessageCard } from './message-card';

interface Props {
  payload: ContactCardPayload;
  mine: boolean;
}

export function ContactCard({ payload, mine }: Props) {
  return (
    <MessageCard mine={mine} head={<ContactCardHead payload={payload} suffix />}>
      <Pressable
        onPress={() => openProfile(payload.did)}
        role="button"
        style={({ pressed }) => [styles.button, pressed && styles.pressed]}
      >
        <AppText style={styles.buttonLabel}>查看</AppText>
      </Pressable>
    </MessageCard>
  );
}

function openProfile(did: Did): void {
  if (did === authSnapshot().did) router.push('/profile');
  else router.push({ pathname: '/contact/[id]', params: { id: addConversation(did) } });
}

interface HeadProps {
  payload: ContactCardPayload;
  /** Whether the line below the name also says that this is a contact's card. */
  suffix?: boolean;
}

export function ContactCardHead({ payload: { did, name }, suffix = false }: HeadProps) {
  const t = useT();
  const avatar = usePersonAvatar(did);
  const card = usePeerCard(did);
  const { title, sub } = contactLines({ ...card, did, remark: name });
  return (
    <View style={styles.person}>
      <Avatar {...avatar} size={40} />
      <View style={styles.lines}>
        <AppText raw numberOfLines={1} style={styles.title}>
          {title}
        </AppText>
        {sub && (
          <AppText raw numberOfLines={1} style={styles.sub}>
            {suffix ? t('{s} · 联系人名片', { s: sub }) : sub}
          </AppText>
        )}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  button: {
    alignItems: 'center',
    backgroundColor: C.inkAccent,
    borderRadius: R.md,
    height: 38,
    justifyContent: 'center',
  },
  pressed: { opacity: 0.85 },
  buttonLabel: { color: C.white, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  person: { alignItems: 'center', flexDirection: 'row', gap: 10 },
  lines: { flex: 1, gap: S.xs, minWidth: 0 },
  title: { color: C.ink, fontSize: 15, fontWeight: '500', lineHeight: 18 },
  sub: { color: C.textSecondary, fontSize: 12, lineHeight: 14.4 },
});
