import { router } from 'expo-router';
import { type Ref, useRef, useState } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { Screen } from '@/components/ui/screen';
import { ShareCode } from '@/components/ui/share-code';
import { Toast } from '@/components/ui/toast';
import { usePersonName } from '@/hooks/use-person';
import { useToast } from '@/hooks/use-toast';
import { contactCardLink } from '@/lib/contacts/contact-card-link';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { QrCode, type QrCodeHandle } from '@/platform/views/qr-code';
import { useAuth } from '@/state/chats';
import { useMyProfile } from '@/state/my-profile';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

/**
 * The white border around the code. Without it, a saved picture of the code can't be scanned on a
 * dark background.
 */
const BORDER = S.xl;

/** The user's own contact card. Others can scan its code to add the user as a contact. */
export default function CardScreen() {
  const { did } = useAuth();
  const name = usePersonName(did, '');
  const code = useRef<QrCodeHandle>(null);
  const [isSharing, setSharing] = useState(false);
  const [toast, showToast] = useToast();

  function forward(): void {
    const params = { cardDid: did, ...(name && { cardName: name }) };
    router.push({ pathname: '/group-invite-forward', params });
  }

  return (
    <>
      <Screen title="名片" edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.page}>
          <Card
            did={did}
            name={name}
            code={code}
            onCopied={() => showToast('已复制 DID', { kind: 'err', duration: 1100 })}
          />
          <PrimaryButton label="分享名片" onPress={() => setSharing(true)} />
        </ScrollView>
      </Screen>
      <ShareCode
        isOpen={isSharing}
        onClose={() => setSharing(false)}
        code={code}
        fileName={`card-${didHex(did).slice(0, 8)}.png`}
        savedText="已保存到相册"
        onForward={forward}
      />
      <Toast {...toast} />
    </>
  );
}

interface CardProps {
  did: Did;
  name: string;
  code: Ref<QrCodeHandle>;
  onCopied: () => void;
}

function Card({ did, name, code, onCopied }: CardProps) {
  const { avatarRef } = useMyProfile();
  const [width, setWidth] = useState(0);

  const copy = () => copyText(didHex(did)).then(onCopied, logFailure('[card] 复制失败:'));

  return (
    <View style={styles.card}>
      <Avatar did={did} avatarRef={avatarRef} ownDid={did} size={80} />
      {name ? (
        <AppText raw numberOfLines={1} style={styles.name}>
          {name}
        </AppText>
      ) : null}
      <Pressable role="button" onLongPress={copy} onPress={copy}>
        <AppText raw selectable style={styles.did}>
          {didHex(did)}
        </AppText>
      </Pressable>
      <View
        onLayout={({ nativeEvent: { layout } }) => setWidth(Math.floor(layout.width))}
        style={styles.code}
      >
        {width > 2 && (
          <QrCode ref={code} text={contactCardLink(did)} size={width - 2} quietZone={BORDER} />
        )}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { gap: S.xl, paddingBottom: S.xl, paddingHorizontal: S.xl, paddingTop: S.lg },
  card: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.xl,
    paddingHorizontal: S.lg,
    paddingTop: S.xl,
  },
  name: { ...T.titleSm, color: C.ink, marginTop: S.md, maxWidth: '100%' },
  did: {
    ...T.tinyMono,
    color: C.textSecondary,
    fontFamily: FontFamily.monoRegular,
    marginTop: S.sm,
    textAlign: 'center',
  },
  code: {
    alignItems: 'center',
    aspectRatio: 1,
    justifyContent: 'center',
    maxWidth: 200 + 2 * BORDER,
    width: '100%',
  },
});
