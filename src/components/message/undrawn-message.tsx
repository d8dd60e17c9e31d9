import { Pressable } from 'react-native';
import { Undrawn } from '@/components/ui/boundary';
import { MenuArea } from '@/platform/views/menu-area';

/** Stands in place of a message that can't be shown, which can still be deleted. */
export const UndrawnMessage = ({ onMenu }: { onMenu: () => void }) => (
  <MenuArea onMenu={onMenu}>
    <Pressable role="button" onLongPress={onMenu}>
      <Undrawn />
    </Pressable>
  </MenuArea>
);
