import { Pressable } from 'react-native';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import './space-key.web';

test.each(['button', 'radio', 'switch'] as const)('space presses a %s once', async (role) => {
  const onPress = vi.fn();
  const { getByRole, rerender } = await render(<Pressable role={role} onPress={onPress} />);
  (getByRole(role).element() as HTMLElement).focus();
  await userEvent.keyboard(' ');
  expect(onPress).toHaveBeenCalledOnce();

  await rerender(<Pressable role={role} onPress={onPress} disabled />);
  await userEvent.keyboard(' ');
  expect(onPress).toHaveBeenCalledOnce();
});
