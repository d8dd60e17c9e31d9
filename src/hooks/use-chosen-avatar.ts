import { useFocusEffect } from 'expo-router';
import { useCallback } from 'react';
import { FAILURE, type ShowToast } from '@/hooks/use-toast';
import { useLasting } from '@/lib/use-lasting';
import { type ChosenPicture, canDrawAvatar } from '@/services/avatar/draw-avatar';
import { pickFromCamera } from '@/services/chat/pick-media';
import { takeAvatarPickResult } from '@/state/avatar-pick-result';

/**
 * Calls `onChosen` with a new avatar. It comes from the page with the app's own avatars when that
 * page closes, or from one of the returned functions, which refuse pictures that can't be drawn.
 */
export function useChosenAvatar(onChosen: (uri: string) => void, showToast: ShowToast) {
  const lasting = useLasting({ onChosen });
  useFocusEffect(
    useCallback(() => {
      const chosen = takeAvatarPickResult();
      if (chosen) lasting.onChosen(chosen);
    }, [lasting]),
  );

  const refuse = () => showToast('此图片无法显示，请选择其他图片', FAILURE);

  async function takeFile(picture: ChosenPicture): Promise<void> {
    if (await canDrawAvatar(picture)) onChosen(picture.uri);
    else refuse();
  }

  async function takePicture(): Promise<void> {
    const result = await pickFromCamera();
    if (result.ok) await takeFile(result.media);
    // The result's own message is about sending a picture, so it isn't shown here.
    else if (result.reason === 'unavailable') refuse();
    else if (result.reason !== 'canceled') showToast(result.message ?? '', FAILURE);
  }

  return { takeFile, takePicture };
}
