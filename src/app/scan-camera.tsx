import { router } from 'expo-router';
import { parseAndVerifyOffer, setScannedOffer } from '@/components/account/pair-session';
import { QrScanner } from '@/components/ui/qr-scanner';
import { serverTimeNow } from '@/core/server-clock';
import { useIsOpen } from '@/hooks/use-is-open';
import { useT } from '@/i18n/i18n';
import { goBack } from '@/navigation/go-back';
import { showAlert } from '@/platform/alert';

/** Scans the code of a new device that wants to use the signed-in identity. */
export default function ScanCameraScreen() {
  const t = useT();
  const isOpen = useIsOpen();

  /**
   * Called by the dialog about a wrong code. In older browsers the Back button closes the page, but
   * not the dialog above it, so the page may be closed already.
   */
  function leave() {
    if (isOpen()) goBack();
  }

  function take(text: string, resume: () => void) {
    const offer = parseAndVerifyOffer(text, serverTimeNow());
    if (offer) {
      setScannedOffer(offer);
      router.replace('/pair-confirm');
      return;
    }
    showAlert(
      t('二维码无效'),
      t('这不是有效的设备登录二维码,或已过期。请对准新设备上的登录二维码重试。'),
      [
        { label: t('重试'), onPress: resume },
        { label: t('返回'), onPress: leave, leadsBack: true },
      ],
    );
  }

  return (
    <QrScanner
      title="扫描二维码"
      hint={'请将取景框对准另一台设备\n屏幕上的登录二维码'}
      onCode={take}
      onBack={goBack}
    />
  );
}
