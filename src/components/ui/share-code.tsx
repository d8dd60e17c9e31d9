import { type RefObject, useState } from 'react';
import { IconPickAlbum24, IconSend24 } from '@/components/icons';
import { useToast } from '@/hooks/use-toast';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { LISTS_PICTURES } from '@/platform/media/media-library';
import type { QrCodeHandle } from '@/platform/views/qr-code';
import { C } from '@/theme/tokens';
import { PermissionSheet } from './permission-sheet';
import { saveQrCode } from './save-qr-code';
import { ShareSheet } from './share-sheet';
import { Toast } from './toast';

interface Props {
  isOpen: boolean;
  onClose: () => void;
  /** The QR code to share. */
  code: RefObject<QrCodeHandle | null>;
  fileName: string;
  savedText: string;
  /** Opens the screen on which the user picks who gets the contact card or group invite. */
  onForward: () => void;
}

/** Offers to share a QR code: with somebody in the app, or as a picture. */
export function ShareCode({ isOpen, onClose, code, fileName, savedText, onForward }: Props) {
  const t = useT();
  const [lacksPermission, setLacksPermission] = useState(false);
  const [toast, showToast] = useToast();
  // The kind "err" only leaves out the check mark. These messages have none, whether saving worked
  // or not.
  const tell = (text: string) => showToast(text, { kind: 'err' });

  function forward(): void {
    onClose();
    onForward();
  }

  async function save(): Promise<void> {
    onClose();
    if (!code.current) return;
    try {
      const isSaved = await saveQrCode(code.current, fileName);
      // Browsers have no photo library: there, the picture is a download.
      if (isSaved) tell(LISTS_PICTURES ? savedText : '二维码已下载');
      else setLacksPermission(true);
    } catch (error) {
      logFailure('[qr-code] 保存二维码失败:')(error);
      tell('保存失败,请重试');
    }
  }

  return (
    <>
      <ShareSheet
        visible={isOpen}
        onClose={onClose}
        cancelLabel={t('取消')}
        actions={[
          { Icon: IconSend24, color: C.inkAccent, label: t('转发'), onPress: forward },
          { Icon: IconPickAlbum24, color: C.inkAccent, label: t('保存二维码'), onPress: save },
        ]}
      />
      <PermissionSheet
        visible={lacksPermission}
        scene="photos"
        onDismiss={() => setLacksPermission(false)}
      />
      <Toast {...toast} />
    </>
  );
}
