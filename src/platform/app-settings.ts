import { Linking } from 'react-native';

/** Opens the app's page in the system's settings. Does nothing in the browser. */
export const openAppSettings = (): Promise<void> => Linking.openSettings();

/**
 * Whether the app can open its page in the system's settings. Browsers let no website open its
 * permissions.
 */
export const HAS_APP_SETTINGS: boolean = true;
