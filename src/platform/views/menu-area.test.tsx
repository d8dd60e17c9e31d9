import { Modal, Text, View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { MenuArea } from './menu-area';

test('a right click and Enter open the menu of an element, but not from a window above it', async () => {
  const onMenu = vi.fn();
  const area = (isOpen: boolean) => (
    <MenuArea onMenu={onMenu}>
      <View tabIndex={0}>
        <Text>small</Text>
      </View>
      <Modal visible={isOpen}>
        <View tabIndex={0}>
          <Text>full size</Text>
        </View>
      </Modal>
    </MenuArea>
  );
  const screen = await render(area(false));
  await screen.getByText('small').click({ button: 'right' });
  await userEvent.keyboard('{Enter}');
  expect(onMenu).toHaveBeenCalledTimes(2);
  await screen.rerender(area(true));
  await screen.getByText('full size').click({ button: 'right' });
  await userEvent.keyboard('{Enter}');
  expect(onMenu).toHaveBeenCalledTimes(2);
});
