import { Alert } from 'react-native';

export interface AlertButton {
  label: string;
  onPress?: () => void;
}

/** A dialog above everything. Only its buttons close it; without any there is "OK". */
export function showAlert(title: string, message?: string, buttons: AlertButton[] = []): void {
  Alert.alert(
    title,
    message,
    buttons.map(({ label, onPress }) => ({ text: label, onPress })),
    { cancelable: false },
  );
}
