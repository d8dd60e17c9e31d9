import { useT } from '@/i18n/i18n';
import { triggerUpgrade, useUpdateInfo } from '@/services/update/update-store';
import { UpdateDialog } from './update-dialog';

interface Props {
  visible: boolean;
  onClose: () => void;
}

export function UpdateOffer({ visible, onClose }: Props) {
  const t = useT();
  const info = useUpdateInfo();
  if (!info?.hasUpdate) return null;
  return (
    <UpdateDialog
      visible={visible}
      title={t('版本升级')}
      message={info.changelog || t('{v}版本可更新', { v: info.versionName })}
      cancelLabel={t('取消')}
      confirmLabel={t('升级')}
      onCancel={onClose}
      onConfirm={() => {
        onClose();
        void triggerUpgrade();
      }}
    />
  );
}
