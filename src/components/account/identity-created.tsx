import type { ReactNode } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { SafeAreaView } from 'react-native-safe-area-context';
import { AppText } from '@/components/ui/app-text';
import { PrimaryButton } from '@/components/ui/primary-button';
import { AuthScreen } from '@/components/ui/screen';
import { StateIllustration } from '@/components/ui/state-illustration';
import { Toast } from '@/components/ui/toast';
import { NOTICE_MS, useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { type Did, didHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { maybePromptFirstLoginNotifPermission } from '@/services/push/first-login-permission';
import { STATE_ILLUSTRATION } from '@/theme/state-illustrations';
import { C, FontFamily, R, S, T } from '@/theme/tokens';
import { ChatIcon } from './chat-icon';
import { StepHeader } from './step-header';

interface Props {
  did: Did;
  /**
   * The icon of the Google or Apple account that owns the identity. Missing if a wallet owns it:
   * the page then has a heading with the step number "5/5".
   */
  ownerIcon?: ReactNode;
  ownerName: string;
  ownerSub?: string;
  /**
   * The whole address of the wallet that owns the identity. A press on the owner's name copies it.
   */
  ownerCopy?: string;
  onStart: () => void;
}

/** The last page of creating an identity. */
export function IdentityCreated({
  did,
  ownerIcon,
  ownerName,
  ownerSub,
  ownerCopy,
  onStart,
}: Props) {
  const t = useT();
  const [toast, showToast] = useToast(NOTICE_MS);

  const copy = (text: string, label: string) =>
    copyText(text).then(
      () => showToast(t('已复制{label}', { label })),
      logFailure('[identity-created] 复制失败:'),
    );

  const start = () => {
    // Phones ask about notifications when the app starts, but browsers only after a press.
    maybePromptFirstLoginNotifPermission().catch(
      logFailure('[identity-created] Not asked about notifications:'),
    );
    onStart();
  };

  return (
    <AuthScreen>
      <SafeAreaView style={styles.page}>
        {!ownerIcon && <StepHeader n={5} title="身份创建" />}
        <View style={styles.content}>
          <StateIllustration source={STATE_ILLUSTRATION.identitySuccess} title="身份创建成功" />
          <View style={styles.card}>
            <AppText style={styles.label}>你的 DID</AppText>
            <Pressable role="button" onPress={() => copy(didHex(did), 'DID')}>
              <AppText raw style={styles.did}>
                {didHex(did)}
              </AppText>
            </Pressable>
            <View style={styles.rule} />
            <AppText style={styles.label}>owner</AppText>
            <Pressable
              role={ownerCopy ? 'button' : undefined}
              disabled={!ownerCopy}
              onPress={() => ownerCopy && copy(ownerCopy, t(ownerSub ? '钱包地址' : 'owner'))}
              style={styles.owner}
            >
              {ownerIcon}
              <AppText numberOfLines={2} style={ownerIcon ? styles.account : styles.address}>
                {ownerName}
              </AppText>
            </Pressable>
            {ownerSub && (
              <AppText raw style={styles.ownerSub}>
                {ownerSub}
              </AppText>
            )}
          </View>
        </View>
        <PrimaryButton
          label="开始聊天"
          icon={<ChatIcon size={22} strokeWidth={1.8333} />}
          onPress={start}
          height={54}
          fontSize={17}
          style={styles.start}
        />
        <Toast {...toast} />
      </SafeAreaView>
    </AuthScreen>
  );
}

const mono = { ...T.tinyMono, fontFamily: FontFamily.monoRegular };

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { flex: 1, gap: S.xl, justifyContent: 'center', paddingHorizontal: S.xl },
  card: { backgroundColor: C.white, borderRadius: R.lg, gap: S.sm, padding: S.lg },
  label: { ...T.caption, color: C.textSecondary },
  did: { ...mono, color: C.ink, fontFamily: FontFamily.monoMedium, fontSize: 14, lineHeight: 20 },
  rule: { backgroundColor: C.divider, height: 1, marginVertical: S.xs },
  owner: { alignItems: 'center', flexDirection: 'row', gap: S.sm },
  account: { ...T.itemTitle, color: C.ink, flexShrink: 1, fontFamily: FontFamily.bold },
  address: { ...mono, color: C.textSecondary, flexShrink: 1 },
  ownerSub: { ...mono, color: C.textSecondary },
  start: { marginBottom: S.xl, marginHorizontal: S.xl },
});
