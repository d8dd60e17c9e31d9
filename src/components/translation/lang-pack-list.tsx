import { Pressable, StyleSheet, View } from 'react-native';
import { IconChevronRight16 } from '@/components/icons';
import { AppText } from '@/components/ui/app-text';
import { ExclaimBadge } from '@/components/ui/exclaim-badge';
import { SettingsCard } from '@/components/ui/settings-card';
import { TwoLines } from '@/components/ui/two-lines';
import { useT } from '@/i18n/i18n';
import { type LanguageCode, languageName } from '@/services/translation/language-names';
import { PACK_SIZE_LABEL, type PackRow } from '@/services/translation/pack-rules';
import { C, S, T } from '@/theme/tokens';

interface RowProps extends PackRow {
  /** Progress of a download. */
  percent?: number;
}

interface Props {
  rows: readonly RowProps[];
  /** Called when the user presses a language that can be downloaded. */
  onPress: (src: LanguageCode) => void;
}

/** The languages that this device can translate offline, or could after a download. */
export const LangPackList = ({ rows, onPress }: Props) => (
  <SettingsCard>
    {rows.map((row, place) => (
      <View key={row.src} style={place > 0 && styles.ruled}>
        <PackRowView {...row} onPress={() => onPress(row.src)} />
      </View>
    ))}
  </SettingsCard>
);

function PackRowView({ src, state, percent, onPress }: RowProps & { onPress: () => void }) {
  const t = useT();
  const { native, secondary } = languageName(src);
  const canLoad = state === 'absent' || state === 'failed';
  return (
    <Pressable
      role={canLoad ? 'button' : undefined}
      disabled={!canLoad}
      onPress={onPress}
      style={({ pressed }) => [styles.row, pressed && styles.pressed]}
    >
      <TwoLines
        title={native}
        sub={t(secondary)}
        titleStyle={styles.native}
        subStyle={styles.secondary}
      />
      <State state={state} percent={percent} />
      {canLoad && <IconChevronRight16 size={16} color={C.textSecondary} />}
    </Pressable>
  );
}

function State({ state, percent }: Pick<RowProps, 'state' | 'percent'>) {
  const t = useT();
  if (state === 'downloading') {
    const text = percent === undefined ? t('下载中') : t('下载中 {percent}%', { percent });
    return <AppText style={styles.busy}>{text}</AppText>;
  }
  if (state === 'failed') {
    return (
      <>
        <AppText style={styles.failed}>下载失败</AppText>
        <ExclaimBadge />
      </>
    );
  }
  return <AppText style={styles.state}>{state === 'ready' ? '可用' : PACK_SIZE_LABEL}</AppText>;
}

const styles = StyleSheet.create({
  ruled: { borderTopColor: C.divider, borderTopWidth: StyleSheet.hairlineWidth },
  row: {
    alignItems: 'center',
    flexDirection: 'row',
    gap: S.sm,
    minHeight: 58,
    paddingHorizontal: S.lg,
    paddingVertical: S.sm,
  },
  pressed: { opacity: 0.6 },
  native: { ...T.body, color: C.ink },
  secondary: { ...T.tiny, color: C.textSecondary },
  state: { ...T.caption, color: C.textTertiary },
  busy: { ...T.caption, color: C.inkAccent },
  failed: { ...T.caption, color: C.danger },
});
