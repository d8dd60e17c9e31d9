import { Alert } from 'react-native';
import { appState } from './app-state';
import { untilInFront } from './until-in-front';

export interface AlertButton {
  label: string;
  onPress?: () => void;
}

/** Those that came while none may be seen. */
let waiting: (() => void)[] | undefined;

/** A dialog above everything. Only its buttons close it; without any there is "OK". */
export function showAlert(title: string, message?: string, buttons?: AlertButton[]): void {
  const showLater = () => showAlert(title, message, buttons);
  if (waiting) {
    waiting.push(showLater);
    return;
  }
  // Android never shows what comes while the app is away.
  if (appState.current !== 'active') {
    void untilInFront().then(showLater);
    return;
  }
  Alert.alert(
    title,
    message,
    // Android gives an empty list no button at all, and nothing else closes the dialog.
    buttons?.map(({ label, onPress }) => ({ text: label, onPress })),
    { cancelable: false },
  );
}

/**
 * Until the function is called that it gives, nobody sees a dialog or can answer it. The phone's
 * system takes none away that is open already.
 */
export function hideAlerts(): () => void {
  const hidden: (() => void)[] = [];
  waiting = hidden;
  return () => {
    waiting = undefined;
    for (const show of hidden) show();
  };
}
