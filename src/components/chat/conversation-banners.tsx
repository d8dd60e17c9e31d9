import { router } from 'expo-router';
import { useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { IconCloseThin20 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { usePersonName } from '@/hooks/use-person';
import { useT } from '@/i18n/i18n';
import type { Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { Pressable } from '@/platform/views/pressable';
import type { Conversation } from '@/services/chat/chat-records';
import {
  dismissStrangerBanner,
  readStrangerBannerDismissed,
  strangerBannerKey,
} from '@/services/chat/stranger-banner';
import { displayName, useAuth } from '@/state/chats';
import { useContact, useContactsLoadedFor } from '@/state/contacts';
import { C, S } from '@/theme/tokens';

/** Offers to add a stranger as a contact, until the user closes the banner. */
export function StrangerBanner({ conversation }: { conversation: Conversation }) {
  const { did: self } = useAuth();
  const contact = useContact(conversation.did);
  // Until the contacts have been loaded, everybody would look like a stranger.
  const isKnown = useContactsLoadedFor(self);
  const peer = isDirect(conversation) && conversation.did;
  if (!self || !peer || contact || !isKnown) return null;

  const key = strangerBannerKey(self, peer);
  return <Offer key={key} record={key} did={peer} name={displayName(conversation)} />;
}

export const isDirect = ({ kind = 'direct' }: Conversation): boolean => kind === 'direct';

interface OfferProps {
  /** The storage key under which it is noted that the user has closed the banner. */
  record: string;
  did: Did;
  /** The name to show until the person's current name is known. */
  name: string;
}

function Offer({ record, did, name }: OfferProps) {
  const t = useT();
  const person = usePersonName(did, name);
  const [isShown, setShown] = useState(false);

  useEffect(() => {
    let isCurrent = true;
    readStrangerBannerDismissed(record)
      .then((dismissed) => isCurrent && setShown(!dismissed))
      .catch(logFailure('[chat] 读取陌生人横幅状态失败:'));
    return () => {
      isCurrent = false;
    };
  }, [record]);

  function dismiss(): void {
    setShown(false);
    dismissStrangerBanner(record).catch(logFailure('[chat] 保存陌生人横幅状态失败:'));
  }

  if (!isShown) return null;
  return (
    <View style={styles.banner}>
      <Pressable
        role="button"
        onPress={() => router.push({ pathname: '/contact-confirm', params: { did } })}
        style={styles.offer}
      >
        <AppText raw numberOfLines={1} style={styles.text}>
          {t('添加 {name}为联系人', { name: person })}
        </AppText>
      </Pressable>
      <Pressable role="button" aria-label={t('关闭')} hitSlop={10} onPress={dismiss}>
        <IconCloseThin20 color={C.textSecondary} />
      </Pressable>
    </View>
  );
}

interface UnblockBarProps {
  onUnblock: () => void;
}

/** Replaces the composer while the other person is blocked. */
export function UnblockBar({ onUnblock }: UnblockBarProps) {
  const { bottom } = useSafeAreaInsets();
  return (
    <View style={[styles.unblockBar, { paddingBottom: 15 + bottom }]}>
      <Pressable
        role="button"
        hitSlop={6}
        onPress={onUnblock}
        style={({ pressed }) => pressed && styles.pressed}
      >
        <AppText style={styles.unblock}>解除屏蔽</AppText>
      </Pressable>
    </View>
  );
}

const styles = StyleSheet.create({
  banner: {
    alignItems: 'center',
    backgroundColor: C.surfaceLilacSoft,
    flexDirection: 'row',
    gap: S.md,
    height: 44,
    paddingHorizontal: S.lg,
  },
  offer: { flex: 1, justifyContent: 'center', minWidth: 0 },
  text: { color: C.inkAccent, fontSize: 14, fontWeight: '500', lineHeight: 16.8 },
  unblockBar: { alignItems: 'center', backgroundColor: C.white, paddingTop: 15 },
  pressed: { opacity: 0.6 },
  unblock: { color: C.inkAccent, fontSize: 16, fontWeight: '500', lineHeight: 19.2 },
});
