import { Pressable } from 'react-native';
import { Undrawn } from '@/components/ui/boundary';
import { MenuArea } from '@/platform/views/menu-area';

/** Replaces a message that can't be drawn. Its menu still works, so the message can be deleted. */
export const UndrawnMessage = ({ onMenu }: { onMenu: () => void }) => (
  <MenuArea onMenu={onMenu}>
    <Pressable role="button" onLongPress={onMenu}>
      <Undrawn />
    </Pressable>
  </MenuArea>
);
