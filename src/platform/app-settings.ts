import { Linking } from 'react-native';

/** Opens the app's page in the system's settings. Does nothing in the browser. */
export const openAppSettings = (): Promise<void> => Linking.openSettings();

/**
 * Whether a page can open the app's settings. Browsers keep them beside the address bar, where no
 * link leads.
 */
export const HAS_APP_SETTINGS: boolean = true;
