import { useEffect, useState } from 'react';
import { useT } from '@/i18n/i18n';
import { logFailure } from '@/lib/errors';
import { runColdStartCheck, triggerUpgrade, useUpdateInfo } from '@/services/update/update-store';
import { UpdateDialog } from './update-dialog';

/** Looks for a newer version when the app starts, and offers it once. */
export function UpdateDialogHost() {
  const t = useT();
  const info = useUpdateInfo();
  const [visible, setVisible] = useState(false);

  useEffect(() => {
    let isMounted = true;
    runColdStartCheck()
      .then((isDue) => isMounted && setVisible(isDue))
      .catch(logFailure('[update] 启动检查失败:'));
    return () => {
      isMounted = false;
    };
  }, []);

  if (!info?.hasUpdate) return null;
  return (
    <UpdateDialog
      visible={visible}
      title={t('版本升级')}
      message={info.changelog || t('{v}版本可更新', { v: info.versionName })}
      cancelLabel={t('取消')}
      confirmLabel={t('升级')}
      onCancel={() => setVisible(false)}
      onConfirm={() => {
        setVisible(false);
        void triggerUpgrade();
      }}
    />
  );
}
