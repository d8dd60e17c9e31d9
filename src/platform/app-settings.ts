import { Linking } from 'react-native';

/** Opens the app's page in the system's settings. Does nothing in the browser. */
export const openAppSettings = (): Promise<void> => Linking.openSettings();

/** A browser keeps its own beside the address, where no page can lead. */
export const HAS_APP_SETTINGS: boolean = true;
