import type { Ref } from 'react';
import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { TextButton } from '@/components/ui/text-button';
import { QrCode, type QrCodeHandle } from '@/platform/views/qr-code';
import { C, R, S, T } from '@/theme/tokens';

const SIDE = 196;

interface Props {
  /** Content of the QR code. Undefined until the invite is loaded, and empty if it has no link. */
  text?: string;
  isInvalid: boolean;
  /** Loads the invite again. Only given if it couldn't be loaded. */
  onRetry?: () => void;
  groupName: string;
  code: Ref<QrCodeHandle>;
}

export const InviteCode = ({ text, isInvalid, onRetry, groupName, code }: Props) => (
  <View style={styles.card}>
    <View style={styles.box}>
      {onRetry && <TextButton label="加载失败 · 重试" onPress={onRetry} />}
      {!onRetry && text === undefined && <Spinner size="large" />}
      {!onRetry && text !== undefined && (
        <View aria-hidden={isInvalid} style={(isInvalid || !text) && styles.faded}>
          <QrCode ref={code} text={text || EMPTY} size={SIDE} quietZone={22.05} />
        </View>
      )}
    </View>
    <AppText raw numberOfLines={2} style={styles.name}>
      {groupName}
    </AppText>
    {isInvalid && (
      <View style={styles.badge}>
        <AppText style={styles.badgeText}>链接失效</AppText>
      </View>
    )}
  </View>
);

/**
 * Content of the pale code that is drawn if the invite has no link. It has no effect if a camera
 * reads it after all.
 */
const EMPTY = 'no invitation to this group';

const styles = StyleSheet.create({
  card: { alignItems: 'center', backgroundColor: C.white, borderRadius: R.xl, padding: S.xl },
  box: { alignItems: 'center', height: SIDE, justifyContent: 'center' },
  faded: { opacity: 0.08 },
  name: { ...T.titleSm, color: C.ink, marginTop: S.lg, textAlign: 'center' },
  badge: {
    backgroundColor: C.desktopFailedBackground,
    borderRadius: R.pill,
    marginTop: S.sm,
    paddingHorizontal: S.md,
    paddingVertical: S.xs,
  },
  badgeText: { ...T.tinyMedium, color: C.desktopFailedText },
});
