import { useEffect } from 'react';
import { Pressable, ScrollView, StyleSheet, View } from 'react-native';
import { AppearancePreview } from '@/components/account/settings/appearance-preview';
import { AppText } from '@/components/ui/app-text';
import { Screen } from '@/components/ui/screen';
import { SettingsGroup } from '@/components/ui/settings-card';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { hydrateThemeMode, setThemeMode, THEME_MODES, useThemeMode } from '@/state/theme-mode';
import { C, R, S, T } from '@/theme/tokens';

const save = logFailure('[appearance] Theme not saved:');

export default function AppearanceScreen() {
  useEffect(() => {
    hydrateThemeMode().catch(logFailure('[appearance] Theme not read:'));
  }, []);
  return (
    <Screen title="外观" edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <SettingsGroup title="主题">
          <ModeChoice />
        </SettingsGroup>
        <SettingsGroup title="预览">
          <AppearancePreview />
        </SettingsGroup>
      </ScrollView>
    </Screen>
  );
}

function ModeChoice() {
  const t = useT();
  const current = useThemeMode();
  return (
    <View role="radiogroup" aria-label={t('主题')} style={styles.track}>
      {THEME_MODES.map(({ mode, label }) => (
        <Pressable
          key={mode}
          role="radio"
          aria-checked={mode === current}
          onPress={() => setThemeMode(mode).catch(save)}
          style={[styles.segment, mode === current && styles.chosen]}
        >
          <AppText numberOfLines={2} style={[styles.label, mode === current && styles.chosenLabel]}>
            {label}
          </AppText>
        </Pressable>
      ))}
    </View>
  );
}

const styles = StyleSheet.create({
  page: { gap: S.xl, padding: S.lg },
  track: {
    backgroundColor: C.dividerAlt,
    borderRadius: R.md,
    flexDirection: 'row',
    height: 42,
    padding: 3,
  },
  segment: {
    alignItems: 'center',
    borderRadius: 9,
    flex: 1,
    justifyContent: 'center',
    paddingHorizontal: S.xs,
  },
  chosen: { backgroundColor: C.white, boxShadow: '0px 1px 3px rgba(15, 31, 51, 0.14)' },
  label: { ...T.hint, color: C.textSecondary, textAlign: 'center' },
  chosenLabel: { ...T.hintMedium, color: C.ink },
});
