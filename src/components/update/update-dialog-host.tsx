import { useEffect, useState } from 'react';
import { logFailure } from '@/lib/errors';
import { runColdStartCheck } from '@/services/update/update-store';
import { UpdateOffer } from './update-offer';

/** Checks for a newer version when the app starts, and offers each version only once. */
export function UpdateDialogHost() {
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

  return <UpdateOffer visible={visible} onClose={() => setVisible(false)} />;
}
