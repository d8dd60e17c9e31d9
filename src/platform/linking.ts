import { Linking } from 'react-native';

/** Whether addresses such as "metamask://" can open other apps. */
export const OPENS_APPS: boolean = true;

/**
 * Whether an app can open the address. On a phone the answer is always yes for web addresses, which
 * the browser opens. The browser opens nothing else.
 */
export const canOpenUrl = async (url: string): Promise<boolean> =>
  !/^https?:/i.test(url) && Linking.canOpenURL(url);

/**
 * Rejects if nothing can open the address. Addresses from others have to be checked before: any
 * scheme is accepted.
 */
export async function openUrl(url: string): Promise<void> {
  await Linking.openURL(url);
}
