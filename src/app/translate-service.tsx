import { useState } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { LangPackList } from '@/components/translation/lang-pack-list';
import { usePackDownloads } from '@/components/translation/use-pack-downloads';
import { useTranslatePrefs } from '@/components/translation/use-translate-prefs';
import { ConfirmDialog } from '@/components/ui/confirm-overlay';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsGroup, SettingsRow } from '@/components/ui/settings-card';
import { useRouteParams } from '@/hooks/use-route-params';
import { useT } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';
import {
  DEFAULT_TRANSLATE_PREFS,
  type TranslateServiceKind,
} from '@/services/translation/create-translate-preferences';
import { type LanguageCode, languageName } from '@/services/translation/language-names';
import { PRALWEN_LANGS } from '@/services/translation/language-support';
import { PACK_SIZE_LABEL } from '@/services/translation/pack-rules';
import { TRANSLATE_SERVICE_LABEL } from '@/services/translation/service-labels';
import { S } from '@/theme/tokens';

const TITLE = '翻译服务';

/**
 * Chooses the translation service. With `dlSrc` and `dlTgt` the page first offers to download this
 * pair of languages.
 */
export default function TranslateServiceScreen() {
  const t = useT();
  const { dlSrc, dlTgt } = useRouteParams<'dlSrc' | 'dlTgt'>();
  const { prefs, save } = useTranslatePrefs();
  const { translateLang } = prefs ?? DEFAULT_TRANSLATE_PREFS;
  const { rows, isAvailable, download } = usePackDownloads(translateLang);
  const [wanted, setWanted] = useState<{ src: LanguageCode; tgt?: LanguageCode } | undefined>(
    dlSrc ? { src: dlSrc, tgt: dlTgt } : undefined,
  );

  const notes: Record<TranslateServiceKind, string | undefined> = {
    pralwen: t('支持 {n} 种翻译语言', { n: PRALWEN_LANGS.length }),
    thirdparty: undefined,
    offline: '客户端本地翻译，翻译速度快，隐私性好',
  };
  // Offline translation stays in the list while it is selected, even if this device doesn't support
  // it: the user has to see the current setting.
  const hasOffline = isAvailable || prefs?.service === 'offline';
  const kinds = (Object.keys(notes) as TranslateServiceKind[]).filter(
    (kind) => kind !== 'offline' || hasOffline,
  );

  const refuse = () =>
    showAlert(t('本机不支持离线翻译'), t('当前设备缺少所需系统服务，无法下载语言包'), [
      { label: t('知道了') },
    ]);

  function confirm(): void {
    if (wanted && !download(wanted.src, wanted.tgt)) refuse();
    setWanted(undefined);
  }

  return (
    <View style={styles.whole}>
      <Screen title={TITLE} edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.page}>
          <View role="radiogroup" aria-label={t(TITLE)}>
            <SettingsCard>
              {kinds.map((kind, place) => (
                <SettingsRow
                  key={kind}
                  label={TRANSLATE_SERVICE_LABEL[kind]}
                  sub={notes[kind]}
                  checked={kind === prefs?.service}
                  last={place === kinds.length - 1}
                  onPress={() => void (kind !== prefs?.service && save({ service: kind }))}
                />
              ))}
            </SettingsCard>
          </View>
          {prefs?.service === 'offline' && (
            <SettingsGroup title="离线翻译语言包">
              <LangPackList rows={rows} onPress={(src) => setWanted({ src })} />
            </SettingsGroup>
          )}
        </ScrollView>
      </Screen>
      <ConfirmDialog
        visible={!!wanted}
        title={t('下载 {lang} 语言包', { lang: t(languageName(wanted?.src ?? '').secondary) })}
        message={PACK_SIZE_LABEL}
        confirmLabel="下载"
        onConfirm={confirm}
        onCancel={() => setWanted(undefined)}
      />
    </View>
  );
}

const styles = StyleSheet.create({
  whole: { flex: 1 },
  page: { gap: S.xl, padding: S.lg },
});
