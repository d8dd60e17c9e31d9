import { ConfirmDialog } from '@/components/ui/confirm-overlay';
import {
  type ConvMenuHandlers,
  closeConvConfirm,
  closeConvMenu,
  useConvOverlay,
} from '@/state/conv-overlay';
import { ConversationActionMenu } from './conversation-action-menu';

const nothing = () => {};

const NO_HANDLERS: ConvMenuHandlers = {
  onTogglePin: nothing,
  onToggleMute: nothing,
  onMarkRead: nothing,
  onHide: nothing,
  onDelete: nothing,
};

/**
 * The chat list's menu and its confirmation dialog. The layout of the tabs draws them, not the
 * list, because they also cover the tab bar.
 */
export function ConversationOverlays() {
  const { menu, confirm } = useConvOverlay();
  return (
    <>
      <ConversationActionMenu
        state={menu}
        handlers={menu?.handlers ?? NO_HANDLERS}
        onClose={closeConvMenu}
      />
      <ConfirmDialog
        visible={confirm !== null}
        title={confirm?.title ?? ''}
        message={confirm?.message}
        confirmLabel={confirm?.confirmLabel}
        danger={confirm?.danger}
        onCancel={closeConvConfirm}
        onConfirm={() => {
          closeConvConfirm();
          confirm?.onConfirm();
        }}
      />
    </>
  );
}
