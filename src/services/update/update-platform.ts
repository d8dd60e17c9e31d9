import { appInfo } from '@/platform/app-info';
import { openUrl } from '@/platform/linking';

/** Only web pages and app stores may be opened, whatever address the server sends. */
const UPGRADE_ADDRESS = /^(https?|market|itms-apps):/i;

/** Empty in browsers, because a web page is always the newest version. */
export const currentPlatform = (): string => (appInfo.platform === 'web' ? '' : appInfo.platform);

export const nativeBuildVersion = (): string | null => appInfo.build;

export async function openUpgradeUrl(url: string): Promise<void> {
  if (!UPGRADE_ADDRESS.test(url)) throw new Error('no address of a page or an app store');
  await openUrl(url);
}
