import type { Ref } from 'react';
import { StyleSheet, View } from 'react-native';
import { AppText } from '@/components/ui/app-text';
import { Spinner } from '@/components/ui/spinner';
import { TextButton } from '@/components/ui/text-button';
import { QrCode, type QrCodeHandle } from '@/platform/views/qr-code';
import { C, R, S, T } from '@/theme/tokens';

const SIDE = 196;

interface Props {
  /** What to scan. Undefined while it is being looked for. */
  text?: string;
  isInvalid: boolean;
  /** There is one when it couldn't be found. */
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

/** Drawn where there is no invite. It leads nowhere, should a camera read it all the same. */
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
