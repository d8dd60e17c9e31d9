import { Platform, Text } from 'react-native';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { Modal } from './modal';

test('on an iPhone a window that was shown is gone at once, as no other opens while it fades', async () => {
  vi.spyOn(Platform, 'OS', 'get').mockReturnValue('ios' as never);
  const onDismiss = vi.fn();
  const window = (visible: boolean, onShow?: () => void) => (
    <Modal animationType="fade" visible={visible} onShow={onShow} onDismiss={onDismiss}>
      <Text>Sure?</Text>
    </Modal>
  );
  const { rerender } = await render(window(false));
  await new Promise<void>((resolve) => void rerender(window(true, resolve)));
  await rerender(window(false));
  expect(onDismiss).toHaveBeenCalledOnce();
});
