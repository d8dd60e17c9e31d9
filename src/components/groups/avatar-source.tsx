import { useState } from 'react';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import type { ChosenPicture } from '@/services/avatar/draw-avatar';
import { AvatarSourceSheet } from './avatar-source-sheet';

interface Props {
  isOpen: boolean;
  onClose: () => void;
  /** Selects the built-in avatar that the button "选择头像" shows as an example. */
  seed: string;
  onCamera: () => void;
  onChooseBuiltin: () => void;
  onPickAsset: (picture: ChosenPicture) => void;
}

/**
 * Asks where a new avatar should come from, and for access to photos if it is missing. Every answer
 * closes the sheet.
 */
export function AvatarSource({ isOpen, onClose, seed, ...answers }: Props) {
  const [lacksPermission, setLacksPermission] = useState(false);

  const closing =
    <T extends unknown[]>(next: (...answer: T) => void) =>
    (...answer: T) => {
      onClose();
      next(...answer);
    };

  return (
    <>
      {isOpen && (
        <AvatarSourceSheet
          seed={seed}
          onClose={onClose}
          onCamera={closing(answers.onCamera)}
          onChooseBuiltin={closing(answers.onChooseBuiltin)}
          onPickAsset={closing(answers.onPickAsset)}
          onNoPermission={closing(() => setLacksPermission(true))}
        />
      )}
      <PermissionSheet
        visible={lacksPermission}
        scene="photos"
        onDismiss={() => setLacksPermission(false)}
      />
    </>
  );
}
