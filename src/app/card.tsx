import { router } from 'expo-router';
import { type Ref, useRef, useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { Avatar } from '@/components/avatar/avatar';
import { IconPickAlbum24, IconSend24 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import { PrimaryButton } from '@/components/ui/primary-button';
import { saveQrCode } from '@/components/ui/save-qr-code';
import { Screen } from '@/components/ui/screen';
import { ShareSheet } from '@/components/ui/share-sheet';
import { Toast } from '@/components/ui/toast';
import { usePersonName } from '@/hooks/use-person';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { contactCardLink } from '@/lib/contacts/contact-card-link';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { QrCode, type QrCodeHandle } from '@/platform/views/qr-code';
import { useAuth } from '@/state/chats';
import { useMyProfile } from '@/state/my-profile';
import { C, FontFamily, R, S, T } from '@/theme/tokens';

/** One's own card: whoever scans it can add the identity. */
export default function CardScreen() {
  const t = useT();
  const { did } = useAuth();
  const name = usePersonName(did, '');
  const code = useRef<QrCodeHandle>(null);
  const [isSharing, setSharing] = useState(false);
  const [lacksPermission, setLacksPermission] = useState(false);
  const [toast, showToast] = useToast();
  // A mark of success would stand beside failures, too.
  const tell = (text: string) => showToast(text, { kind: 'err', duration: 1100 });

  function forward(): void {
    setSharing(false);
    const params = { cardDid: did, ...(name && { cardName: name }) };
    router.push({ pathname: '/group-invite-forward', params });
  }

  async function save(): Promise<void> {
    setSharing(false);
    if (!code.current) return;
    try {
      const isSaved = await saveQrCode(code.current, `card-${didHex(did).slice(0, 8)}.png`);
      if (isSaved) return tell('已保存到相册');
      console.warn('[card] 相册权限未授予,改走引导层');
      setLacksPermission(true);
    } catch (error) {
      logFailure('[card] 保存二维码失败:')(error);
      tell('保存失败,请重试');
    }
  }

  return (
    <>
      <Screen title="名片" edges={['top', 'bottom']}>
        <View style={styles.page}>
          <Card did={did} name={name} code={code} onCopied={() => tell('已复制 DID')} />
          <PrimaryButton label="分享名片" onPress={() => setSharing(true)} />
        </View>
      </Screen>
      <ShareSheet
        visible={isSharing}
        onClose={() => setSharing(false)}
        cancelLabel={t('取消')}
        actions={[
          { Icon: IconSend24, color: C.inkAccent, label: t('转发'), onPress: forward },
          { Icon: IconPickAlbum24, color: C.inkAccent, label: t('保存二维码'), onPress: save },
        ]}
      />
      <PermissionSheet
        visible={lacksPermission}
        scene="photos"
        onDismiss={() => setLacksPermission(false)}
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

  function copy(): void {
    copyText(didHex(did)).catch(logFailure('[card] 复制失败:'));
    onCopied();
  }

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
        {width > 2 && <QrCode ref={code} text={contactCardLink(did)} size={width - 2} />}
      </View>
    </View>
  );
}

const styles = StyleSheet.create({
  page: { gap: S.xl, paddingHorizontal: S.xl, paddingTop: S.lg },
  card: {
    alignItems: 'center',
    backgroundColor: C.white,
    borderRadius: R.xl,
    paddingHorizontal: S.lg,
    paddingVertical: S.xl,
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
    marginTop: S.xl,
    maxWidth: 200,
    width: '100%',
  },
});
