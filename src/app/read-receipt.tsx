import { ScrollView, StyleSheet, View } from 'react-native';
import { AppSwitch } from '@/components/ui/app-switch';
import { Screen } from '@/components/ui/screen';
import { SettingsCard, SettingsNote, SettingsRow } from '@/components/ui/settings-card';
import { Toast } from '@/components/ui/toast';
import { useFailureNotice } from '@/hooks/use-failure-notice';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { updatePrivacyPrefs, usePrivacyPrefs } from '@/state/privacy-prefs';
import { S } from '@/theme/tokens';

export default function ReadReceiptScreen() {
  const t = useT();
  const { prefs, loaded } = usePrivacyPrefs();
  const [toast, showToast] = useToast(2000);
  const tellFailure = useFailureNotice('隐藏已读回执', showToast);

  async function change(isHidden: boolean): Promise<void> {
    showToast(isHidden ? '已隐藏已读回执' : '已显示已读回执');
    const isSaved = await updatePrivacyPrefs({ hideReadReceipt: isHidden });
    if (!isSaved) tellFailure('保存失败，请重试');
  }

  return (
    <View style={styles.page}>
      <Screen title="隐藏已读回执" edges={['top', 'bottom']}>
        <ScrollView contentContainerStyle={styles.content}>
          <SettingsCard>
            <SettingsRow
              label="隐藏已读回执"
              last
              right={
                <AppSwitch
                  value={prefs.hideReadReceipt}
                  disabled={!loaded}
                  accessibilityLabel={t('隐藏已读回执')}
                  onValueChange={change}
                />
              }
            />
          </SettingsCard>
          <SettingsNote text="打开后，他人无法看到你的信息是否已读" />
        </ScrollView>
      </Screen>
      <Toast {...toast} />
    </View>
  );
}

const styles = StyleSheet.create({ page: { flex: 1 }, content: { padding: S.lg } });
