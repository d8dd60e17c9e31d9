import { appInfo } from '@/platform/app-info';
import { openUrl } from '@/platform/linking';

/** A page, or an app store. Nothing else that a server names is opened. */
const UPGRADE_ADDRESS = /^(https?|market|itms-apps):/i;

/** Empty where the app isn't installed, as a page is always the newest. */
export const currentPlatform = (): string => (appInfo.platform === 'web' ? '' : appInfo.platform);

export const nativeBuildVersion = (): string | null => appInfo.build;

export async function openUpgradeUrl(url: string): Promise<void> {
  if (!UPGRADE_ADDRESS.test(url)) throw new Error('no address of a page or an app store');
  await openUrl(url);
}
