import { Linking } from 'react-native';

/** Addresses like "metamask://" lead to other apps. */
export const OPENS_APPS: boolean = true;

/**
 * Whether an app answers to the address. A phone's browser opens every web address, so these tell of no
 * app. In the browser only for web addresses.
 */
export const canOpenUrl = async (url: string): Promise<boolean> =>
  !/^https?:/i.test(url) && Linking.canOpenURL(url);

/** Fails when nothing opens it. Check addresses from others first: any scheme is taken. */
export async function openUrl(url: string): Promise<void> {
  await Linking.openURL(url);
}
