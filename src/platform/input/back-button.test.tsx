import { useState } from 'react';
import { Modal, TextInput, View } from 'react-native';
import { expect, test } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { useBackPress } from '@/hooks/use-back-press';
import { showAlert } from '@/platform/alert';

test('Escape closes what was opened last, also from a text field', async () => {
  const closed: string[] = [];

  function Editor({ name, children }: { name: string; children?: React.ReactNode }) {
    const [isOpen, setOpen] = useState(true);
    useBackPress(isOpen, () => {
      closed.push(name);
      setOpen(false);
    });
    return (
      <View>
        <TextInput autoFocus aria-label={name} />
        {children}
      </View>
    );
  }
  const { rerender } = await render(<Editor name="page" />);
  await rerender(
    <Editor name="page">
      <Modal onRequestClose={() => closed.push('window')}>
        <Editor name="question" />
      </Modal>
    </Editor>,
  );
  showAlert('Sure?');
  await userEvent.keyboard('{Escape}');
  expect(closed).toEqual([]);
  await page.getByRole('button', { name: 'OK' }).click();
  // Safari sends this key code if Escape has ended the input of a Chinese word.
  const ofWord = { key: 'Escape', keyCode: 229, bubbles: true };
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', ofWord));
  expect(closed).toEqual([]);
  await userEvent.keyboard('{Escape}');
  expect(closed).toEqual(['question']);
  await userEvent.keyboard('{Escape}');
  expect(closed).toEqual(['question', 'window']);
});
