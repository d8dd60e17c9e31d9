import { router } from 'expo-router';
import { Fragment } from 'react';
import { ScrollView, StyleSheet, View } from 'react-native';
import { ChoiceRow, LinkRow, Rule } from '@/components/account/settings/settings-rows';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsNote } from '@/components/ui/settings-card';
import { Toast } from '@/components/ui/toast';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { useRouteParams } from '@/hooks/use-route-params';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { PRIVACY_FIELDS, PRIVACY_ITEM_TEXT, privacyRuleOf } from '@/lib/privacy-item-text';
import { PRIVACY_SCOPE_LABEL } from '@/lib/privacy-scope-label';
import type { PrivacyScope } from '@/services/account/privacy-requests';
import { updatePrivacyPrefs, usePrivacyPrefs } from '@/state/privacy-prefs';
import { S } from '@/theme/tokens';

const SCOPES: readonly PrivacyScope[] = ['anyone', 'contacts', 'allowlist'];

/**
 * Lets the user choose who may write to them, call them or see whether they are online. The page is
 * opened for one of these three.
 */
export default function PrivacyItemScreen() {
  const t = useT();
  const field = privacyRuleOf(useRouteParams<'field'>().field);
  const { prefs, loaded } = usePrivacyPrefs();
  const [toast, showToast] = useToast();
  const fields = PRIVACY_FIELDS[field];
  const text = PRIVACY_ITEM_TEXT[field];
  const scope = loaded ? prefs[fields.scope] : undefined;
  const tellFailure = useFailureNotice(text.title, showToast);

  async function choose(chosen: PrivacyScope): Promise<void> {
    const isSaved = await updatePrivacyPrefs({ [fields.scope]: chosen });
    if (!isSaved) tellFailure('保存失败，请重试');
  }

  return (
    <View style={styles.page}>
      <Screen title={text.title} edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.content}>
          <View role="radiogroup" aria-label={t(text.title)}>
            <SettingsCard>
              {SCOPES.map((choice, index) => (
                <Fragment key={choice}>
                  {index > 0 && <Rule />}
                  <ChoiceRow
                    label={PRIVACY_SCOPE_LABEL[choice]}
                    selected={choice === scope}
                    onPress={() => choose(choice)}
                  />
                </Fragment>
              ))}
            </SettingsCard>
            {scope && <SettingsNote text={text[scope]} />}
          </View>
          {scope === 'allowlist' && (
            <View>
              <SettingsCard>
                <LinkRow
                  label="选择允许的人"
                  value={t('{n} 人', { n: prefs[fields.list].length })}
                  onPress={() => router.push({ pathname: '/exception-list', params: { field } })}
                />
              </SettingsCard>
              <SettingsNote text={text.note} />
            </View>
          )}
        </ScrollView>
      </Screen>
      <Toast {...toast} />
    </View>
  );
}

const styles = StyleSheet.create({
  page: { flex: 1 },
  content: { gap: S.xl, padding: S.lg },
});
