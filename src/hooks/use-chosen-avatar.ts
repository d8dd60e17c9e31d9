import { useFocusEffect } from 'expo-router';
import { useCallback, useEffectEvent } from 'react';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { pickFromCamera } from '@/services/chat/pick-media';
import { takeAvatarPickResult } from '@/state/avatar-pick-result';

/**
 * Hands over a new avatar: from the page of those that the app has, which has gone back to this
 * screen, or from the camera, when the function that this gives is called.
 */
export function useChosenAvatar(onChosen: (uri: string) => void, showToast: ShowToast) {
  const choose = useEffectEvent(onChosen);
  useFocusEffect(
    useCallback(() => {
      const chosen = takeAvatarPickResult();
      if (chosen) choose(chosen);
    }, []),
  );

  return async function takePicture(): Promise<void> {
    const result = await pickFromCamera();
    if (result.ok) onChosen(result.media.uri);
    // Its own message is about sending.
    else if (result.reason === 'unavailable') showToast('头像上传失败', FAILURE);
    else if (result.reason !== 'canceled') showToast(result.message ?? '', FAILURE);
  };
}
