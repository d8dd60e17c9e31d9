import { useNavigation } from 'expo-router';
import { useEffect, useEffectEvent } from 'react';
import { useRouteParams } from '@/hooks/use-route-params';
import { NOTICE_MS, useToast } from '@/hooks/use-toast';
import { Toast } from './toast';

/**
 * Shows the message that the previous screen passed in the address, and removes it from the address
 * at once. Otherwise a reload would show it again, and the same message couldn't be shown a second
 * time.
 */
export function RouteNotice() {
  const { notice } = useRouteParams<'notice'>();
  const navigation = useNavigation<{ setParams(params: { notice: undefined }): void }>();
  const [toast, show] = useToast(NOTICE_MS);

  const tell = useEffectEvent((text: string) => {
    show(text);
    navigation.setParams({ notice: undefined });
  });
  useEffect(() => {
    if (notice) tell(notice);
  }, [notice]);

  return <Toast {...toast} />;
}
