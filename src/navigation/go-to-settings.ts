import { t } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';
import { HAS_APP_SETTINGS, openAppSettings } from '@/platform/app-settings';

/**
 * Opens the settings in which a refused permission can be granted. In the browser a dialog explains
 * how to do it, and this resolves when it is closed.
 */
export async function goToSettings(): Promise<void> {
  if (HAS_APP_SETTINGS) return openAppSettings();
  await new Promise<void>((resolve) =>
    showAlert(t('在浏览器中允许'), t('点按地址栏旁的图标，在网站权限中选择允许，然后回到这里。'), [
      { label: t('知道了'), onPress: resolve },
    ]),
  );
}
