import { useNavigation } from 'expo-router';
import { useT } from '@/i18n/i18n';
import { showAlert } from '@/platform/alert';
import { useIsOpen } from './use-is-open';
import { FAILURE, type ShowToast } from './use-toast';

/**
 * Shows in the page's toast that a setting couldn't be changed. If the user has already left the
 * page, a dialog says so. Otherwise they would rely on a setting that isn't active.
 */
export function useFailureNotice(setting: string, showToast: ShowToast) {
  const t = useT();
  const navigation = useNavigation();
  // `isFocused` isn't enough: it stays true for a page that the app lock has removed from the
  // screen.
  const isOpen = useIsOpen();

  return (failure: string, look: Parameters<ShowToast>[1] = FAILURE): void => {
    if (isOpen() && navigation.isFocused()) showToast(failure, look);
    else showAlert(t(setting), t(failure), [{ label: t('好') }]);
  };
}
