import { useNavigation } from 'expo-router';
import { useEffect, useEffectEvent } from 'react';
import { useRouteParams } from '@/hooks/use-route-params';
import { NOTICE_MS, useToast } from '@/hooks/use-toast';
import { Toast } from './toast';

/**
 * What the screen that led here has to say. The address forgets it at once: a reload would tell it
 * again, and the same words couldn't come a second time.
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
