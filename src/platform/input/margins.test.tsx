import { Modal, Text } from 'react-native';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { Backdrop } from '@/components/ui/backdrop';
import './margins.web';

test('a press beside the app closes what is open, the end of the one that opened it does not', async () => {
  const close = vi.fn();
  const screen = await render(
    <>
      <Text>page</Text>
      <Modal transparent visible>
        <Backdrop onPress={close} style={{ flex: 1 }}>
          <Text>menu</Text>
        </Backdrop>
      </Modal>
    </>,
  );
  await expect.element(screen.getByText('menu')).toBeVisible();
  const press = (begin: Element) => {
    begin.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
    document.body.dispatchEvent(new MouseEvent('click', { bubbles: true }));
  };
  press(screen.getByText('page').element());
  expect(close).not.toHaveBeenCalled();
  press(document.body);
  expect(close).toHaveBeenCalledOnce();
});
