import { useNavigation } from 'expo-router';
import { useT } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';
import { useIsOpen } from './use-is-open';
import { FAILURE, type ShowToast } from './use-toast';

/**
 * Says in the page's toast what went wrong with a setting. Whoever has left the page by then is told in
 * a dialog, or would go on trusting in what they chose.
 */
export function useFailureNotice(setting: string, showToast: ShowToast) {
  const t = useT();
  const navigation = useNavigation();
  // The app lock takes away the page, but leaves it in front.
  const isOpen = useIsOpen();

  return (failure: string): void => {
    if (isOpen() && navigation.isFocused()) showToast(failure, FAILURE);
    else showAlert(t(setting), t(failure), [{ label: t('好') }]);
  };
}
