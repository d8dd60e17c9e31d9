import { t } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';
import { HAS_APP_SETTINGS, openAppSettings } from '@/platform/app-settings';

/** To where a refused permission can be given. In the browser it says how, and ends when that is read. */
export async function goToSettings(): Promise<void> {
  if (HAS_APP_SETTINGS) return openAppSettings();
  await new Promise<void>((resolve) =>
    showAlert(t('在浏览器中允许'), t('点按地址栏旁的图标，在网站权限中选择允许，然后回到这里。'), [
      { label: t('知道了'), onPress: resolve },
    ]),
  );
}
