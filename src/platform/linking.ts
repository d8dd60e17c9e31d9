import { Linking } from 'react-native';

/** Whether addresses such as "metamask://" can open other apps. */
export const OPENS_APPS: boolean = true;

/**
 * Whether an app can open the address. On phones this is `false` for web addresses, because the
 * system says yes to all of them: its browser opens them. In the browser it is `true` only for web
 * addresses.
 */
export const canOpenUrl = async (url: string): Promise<boolean> =>
  !/^https?:/i.test(url) && Linking.canOpenURL(url);

/**
 * Rejects if nothing can open the address. Addresses from others have to be checked before, because
 * phones accept any scheme.
 */
export async function openUrl(url: string): Promise<void> {
  await Linking.openURL(url);
}
