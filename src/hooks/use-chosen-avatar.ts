import { useFocusEffect } from 'expo-router';
import { useCallback } from 'react';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useLasting } from '@/lib/use-lasting';
import { pickFromCamera } from '@/services/chat/pick-media';
import { takeAvatarPickResult } from '@/state/avatar-pick-result';

/**
 * Calls `onChosen` with a new avatar. It comes from the page with the app's own avatars when that
 * page closes, or from the camera if the returned function is called.
 */
export function useChosenAvatar(onChosen: (uri: string) => void, showToast: ShowToast) {
  const lasting = useLasting({ onChosen });
  useFocusEffect(
    useCallback(() => {
      const chosen = takeAvatarPickResult();
      if (chosen) lasting.onChosen(chosen);
    }, [lasting]),
  );

  return async function takePicture(): Promise<void> {
    const result = await pickFromCamera();
    if (result.ok) onChosen(result.media.uri);
    // The result's own message is about sending a picture, so it isn't shown here.
    else if (result.reason === 'unavailable') showToast('头像上传失败', FAILURE);
    else if (result.reason !== 'canceled') showToast(result.message ?? '', FAILURE);
  };
}
