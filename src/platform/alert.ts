import { Alert } from 'react-native';
import { appState } from './app-state';
import { untilInFront } from './until-in-front';

export interface AlertButton {
  label: string;
  onPress?: () => void;
  /**
   * Whether the browser's Back button presses this button, as it does if there is only one. If none
   * leads back, the first Back does nothing, but the second closes the page below the alert:
   * browsers let an app prevent only one.
   */
  leadsBack?: boolean;
}

/** Alerts that were requested while `hideAlerts` is in force. They are shown afterwards. */
let waiting: (() => void)[] | undefined;

/**
 * Shows a dialog above everything else. Only its buttons close it. Without `buttons` it gets an
 * "OK".
 */
export function showAlert(title: string, message?: string, buttons?: AlertButton[]): void {
  const showLater = () => showAlert(title, message, buttons);
  if (waiting) {
    waiting.push(showLater);
    return;
  }
  // Android never shows a dialog that is requested while the app is in the background, so the
  // request waits.
  if (appState.current !== 'active') {
    void untilInFront().then(showLater);
    return;
  }
  Alert.alert(
    title,
    message,
    // Stays undefined without `buttons`: Android adds an "OK" then, but none to an empty list.
    buttons?.map(({ label, onPress }) => ({ text: label, onPress })),
    { cancelable: false },
  );
}

/**
 * Holds back dialogs until the returned function is called, so that nobody sees or answers them. A
 * dialog that is already open stays: the phone's system can't hide it.
 */
export function hideAlerts(): () => void {
  const hidden: (() => void)[] = [];
  waiting = hidden;
  return () => {
    waiting = undefined;
    for (const show of hidden) show();
  };
}
