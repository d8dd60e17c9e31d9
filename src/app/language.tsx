import { Redirect, router } from 'expo-router';
import { ScrollView, StyleSheet, View } from 'react-native';
import { UiLangRow } from '@/components/account/settings/ui-lang-row';
import { useTranslatePrefs } from '@/components/translation/use-translate-prefs';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsGroup, SettingsRow } from '@/components/ui/settings-card';
import { setLocalePref, useLocale, usePref, useT } from '@/i18n/i18n';
import { localeNameIn } from '@/i18n/locale-names';
import { UI_LOCALES } from '@/i18n/locales';
import { languageNative } from '@/services/translation/language-names';
import { TRANSLATE_SERVICE_LABEL } from '@/services/translation/service-labels';
import { useAuth } from '@/state/chats';
import { S } from '@/theme/tokens';

export default function LanguageScreen() {
  const t = useT();
  const locale = useLocale();
  const { loggedIn } = useAuth();
  const pref = usePref();
  const { prefs: translation } = useTranslatePrefs();
  if (!loggedIn) return <Redirect href="/welcome" />;

  return (
    <Screen title="语言" edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <SettingsGroup title="聊天翻译">
          <SettingsCard>
            <SettingsRow
              compact
              chevron
              label="翻译服务"
              value={translation && TRANSLATE_SERVICE_LABEL[translation.service]}
              onPress={() => router.push('/translate-service')}
            />
            <SettingsRow
              compact
              chevron
              label="将聊天内容翻译为"
              value={translation && languageNative(translation.translateLang)}
              onPress={() => router.push('/translate-lang')}
            />
            <SettingsRow
              compact
              chevron
              last
              label="聊天自动翻译"
              onPress={() => router.push('/translate-chat')}
            />
          </SettingsCard>
        </SettingsGroup>
        <SettingsGroup title="界面语言">
          <View role="radiogroup" aria-label={t('界面语言')}>
            <SettingsCard>
              <UiLangRow
                native={t('跟随系统')}
                secondary={t('Follow System · {auto}', { auto: t('自动') })}
                on={pref === 'system'}
                alwaysMedium
                onPress={() => setLocalePref('system')}
              />
              {UI_LOCALES.map(({ code, native }, place) => (
                <UiLangRow
                  key={code}
                  native={native}
                  secondary={localeNameIn(code, locale)}
                  on={pref === code}
                  last={place === UI_LOCALES.length - 1}
                  onPress={() => setLocalePref(code)}
                />
              ))}
            </SettingsCard>
          </View>
        </SettingsGroup>
      </ScrollView>
    </Screen>
  );
}

const styles = StyleSheet.create({ page: { gap: S.xl, padding: S.lg } });
