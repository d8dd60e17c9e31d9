import { router } from 'expo-router';
import { type ReactNode, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { useFreshCard } from '@/components/contacts/use-fresh-card';
import { AppText, AppTextInput } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsNote } from '@/components/ui/settings-card';
import { TextButton } from '@/components/ui/text-button';
import { usePersonAvatar } from '@/hooks/use-person';
import { useRouteParams } from '@/hooks/use-route-params';
import { type Did, didHex, typedDid } from '@/lib/did';
import {
  CONTACT_REMARK_MAX_UNITS,
  limitIdentityField,
  limitIdentityFieldTyping,
} from '@/lib/identity-field';
import { NOBODY } from '@/lib/received-values';
import { goBack } from '@/navigation/go-back';
import type { PeerCard } from '@/services/contacts/contact-types';
import { getPeerCard } from '@/services/contacts/peer-profiles';
import { addConversation } from '@/state/chats';
import { addContact, updateContactIdentity, useContact } from '@/state/contacts';
import { C, S, T } from '@/theme/tokens';

/** Shows who a DID belongs to, before the person is added as a contact. */
export default function ContactConfirmScreen() {
  const { did: param = '', from } = useRouteParams<'did' | 'from'>();
  const did = typedDid(param) ?? NOBODY;
  const isAddFlow = from === 'add' || from === 'scan';
  const [remark, setRemark] = useState('');
  const card = useFreshCard(did);

  function cancel(): void {
    if (isAddFlow) router.dismissTo('/contact-add');
    else goBack();
  }

  function add(): void {
    // Links from outside may name anything.
    if (!did) return;
    const name = limitIdentityField(remark.trim(), CONTACT_REMARK_MAX_UNITS);
    addContact(did, name);
    // The person's names may not have arrived from the server yet. Those that this device already
    // knows are stored first, because a contact without names is shown as a DID.
    updateContactIdentity(did, getPeerCard(did) ?? {});
    updateContactIdentity(did, card);
    const id = addConversation(did, name || undefined);
    if (isAddFlow) {
      if (router.canDismiss()) router.dismissAll();
      router.push({ pathname: '/contact/[id]', params: { id } });
    } else goBack();
  }

  return (
    <Screen
      title="添加联系人"
      edges={['top', 'bottom']}
      left={<TextButton label="取消" color={C.textSlate} onPress={cancel} />}
      right={<TextButton label="完成" onPress={add} />}
    >
      <View style={styles.body}>
        <SettingsCard>
          <Identity did={did} card={card} />
          <AppTextInput
            aria-label="备注名"
            placeholder="备注名（可选）"
            value={remark}
            returnKeyType="done"
            onSubmitEditing={add}
            onChangeText={(text) =>
              setRemark(limitIdentityFieldTyping(remark, text, CONTACT_REMARK_MAX_UNITS))
            }
            style={styles.remark}
          />
        </SettingsCard>
        <SettingsNote text="备注名仅自己可见" />
      </View>
    </Screen>
  );
}

function Identity({ did, card }: { did: Did; card: PeerCard }) {
  const contact = useContact(did);
  const nickname = contact?.nickname || card.nickname;
  const username = contact?.username || card.username;
  const avatar = usePersonAvatar(did);
  return (
    <>
      <Fact label="昵称" value={nickname} />
      <Fact
        label="用户名"
        value={username && `@${username}`}
        picture={<Avatar {...avatar} size={28} />}
      />
      <Fact label="DID" value={didHex(did)} />
    </>
  );
}

interface FactProps {
  label: string;
  value?: string;
  picture?: ReactNode;
}

function Fact({ label, value, picture }: FactProps) {
  return (
    <View style={styles.fact}>
      <View style={styles.value}>
        {picture}
        {value ? (
          <AppText raw numberOfLines={1} style={styles.known}>
            {value}
          </AppText>
        ) : (
          <AppText style={styles.unknown}>未设置</AppText>
        )}
      </View>
      <AppText style={styles.label}>{label}</AppText>
    </View>
  );
}

const styles = StyleSheet.create({
  body: { paddingHorizontal: S.lg, paddingTop: S.sm },
  fact: {
    borderBottomColor: C.divider,
    borderBottomWidth: 1,
    gap: S.xs,
    paddingHorizontal: S.lg,
    paddingVertical: S.md,
  },
  value: { alignItems: 'center', flexDirection: 'row', gap: S.sm },
  known: { ...T.bodyMedium, color: C.ink, flex: 1 },
  unknown: { ...T.body, color: C.textTertiary },
  label: { ...T.tiny, color: C.textSecondary },
  remark: { ...T.body, color: C.ink, height: 56, paddingHorizontal: S.lg },
});
