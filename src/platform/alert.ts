import { Alert } from 'react-native';

export interface AlertButton {
  label: string;
  onPress?: () => void;
}

/** Those that came while none may be seen. */
let waiting: (() => void)[] | undefined;

/** A dialog above everything. Only its buttons close it; without any there is "OK". */
export function showAlert(title: string, message?: string, buttons: AlertButton[] = []): void {
  if (waiting) {
    waiting.push(() => showAlert(title, message, buttons));
    return;
  }
  Alert.alert(
    title,
    message,
    buttons.map(({ label, onPress }) => ({ text: label, onPress })),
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
