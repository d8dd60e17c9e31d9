import { router } from 'expo-router';
import { ScrollView, StyleSheet, View } from 'react-native';
import { UiLangRow } from '@/components/account/settings/ui-lang-row';
import { useOfflineModels } from '@/components/translation/use-offline-models';
import { useTranslatePrefs } from '@/components/translation/use-translate-prefs';
import { Screen } from '@/components/ui/screen';
import { SettingsCard } from '@/components/ui/settings-card';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import { goBack } from '@/navigation/go-back';
import { type LanguageCode, languageName } from '@/services/translation/language-names';
import { langsForKind, toProductLang } from '@/services/translation/language-support';
import { mlkitModelCode } from '@/services/translation/offline-languages';
import { S } from '@/theme/tokens';

const TITLE = '将聊天内容翻译为';

/**
 * Chooses the language into which received messages are translated, or with `field=send` the
 * language for sent ones.
 */
export default function TranslateLangScreen() {
  const t = useT();
  const field = useRouteParams<'field'>().field === 'send' ? 'sendLang' : 'translateLang';
  const { prefs, save } = useTranslatePrefs();
  const { present } = useOfflineModels();
  if (!prefs) return <Screen title={TITLE} edges={['top', 'bottom']} />;

  const chosen = prefs[field];
  const languages = langsForKind(prefs.service);
  const isMissing = (code: LanguageCode) =>
    prefs.service === 'offline' && !present.includes(mlkitModelCode(code));

  async function choose(code: LanguageCode): Promise<void> {
    if (isMissing(code)) {
      const params = { dlSrc: code, dlTgt: chosen };
      router.push({ pathname: '/translate-service', params });
    } else if (await save({ [field]: code })) {
      goBack();
    }
  }

  return (
    <Screen title={TITLE} edges={['top', 'bottom']}>
      <ScrollView contentContainerStyle={styles.page}>
        <View role="radiogroup" aria-label={t(TITLE)}>
          <SettingsCard>
            {languages.map((code, place) => {
              const { native, secondary } = languageName(code);
              return (
                <UiLangRow
                  key={code}
                  native={native}
                  secondary={t(secondary)}
                  on={toProductLang(code) === toProductLang(chosen)}
                  dim={isMissing(code)}
                  last={place === languages.length - 1}
                  onPress={() => choose(code)}
                />
              );
            })}
          </SettingsCard>
        </View>
      </ScrollView>
    </Screen>
  );
}

const styles = StyleSheet.create({ page: { padding: S.lg } });
