import type { ReactNode } from 'react';
import { StyleSheet, View } from 'react-native';
import { IconCallMinimize24, IconConfMore16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { Pressable } from '@/platform/views/pressable';
import { ConfColors, ConfMetrics } from '@/theme/call-design';
import { FontFamily, S } from '@/theme/tokens';

interface Props {
  title: string;
  /** The label of the button that makes the meeting small. */
  minimizeLabel: string;
  onMinimize: () => void;
  onMore?: () => void;
  /** A `HeaderLine` below the title. */
  children?: ReactNode;
}

/** The header of a meeting, or of a call that others have joined. */
export function MeetingHeader({ title, minimizeLabel, onMinimize, onMore, children }: Props) {
  const t = useT();
  return (
    <View style={styles.header}>
      <Pressable
        role="button"
        aria-label={t(minimizeLabel)}
        hitSlop={S.md}
        onPress={onMinimize}
        style={styles.side}
      >
        <IconCallMinimize24 color={ConfColors.text} />
      </Pressable>
      <View style={styles.texts}>
        <AppText role="heading" raw numberOfLines={1} style={styles.title}>
          {title}
        </AppText>
        {children}
      </View>
      <View style={styles.side}>
        {onMore && (
          <Pressable role="button" aria-label={t('更多')} hitSlop={S.md} onPress={onMore}>
            <IconConfMore16 size={24} color={ConfColors.text} />
          </Pressable>
        )}
      </View>
    </View>
  );
}

export const HeaderLine = ({ children }: { children: string }) => (
  <AppText raw numberOfLines={1} style={styles.line}>
    {children}
  </AppText>
);

const styles = StyleSheet.create({
  header: {
    alignItems: 'center',
    flexDirection: 'row',
    marginBottom: ConfMetrics.headerToCard,
    marginTop: ConfMetrics.headerTop,
    paddingHorizontal: ConfMetrics.padH,
  },
  side: { width: 24 },
  texts: {
    alignItems: 'center',
    flex: 1,
    gap: ConfMetrics.headerLineGap,
    justifyContent: 'center',
    minHeight: 44,
    minWidth: 0,
    paddingHorizontal: S.md,
    // Touches near the buttons belong to them, not to the title.
    pointerEvents: 'none',
  },
  title: { color: ConfColors.text, fontFamily: FontFamily.bold, fontSize: 17, lineHeight: 20.4 },
  line: { color: ConfColors.subText, fontSize: 13, lineHeight: 18 },
});
