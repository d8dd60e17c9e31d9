import { useState } from 'react';
import { Pressable, StyleSheet, View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { holdMouse, touch } from '../../../test/touch';
import './press-origin.web';

/** Draws a message with a menu that opens under the finger and takes the focus. */
async function setUp() {
  const calls: string[] = [];
  const item = (name: string, isFirst = false) => (
    <Pressable
      key={name}
      ref={(button) => (isFirst ? button?.focus() : undefined)}
      role="button"
      aria-label={name}
      onPress={() => calls.push(name)}
      style={{ height: 40, width: 200 }}
    />
  );

  function Page() {
    const [isOpen, setOpen] = useState(false);
    if (isOpen) return [item('delete', true), item('reply')];
    const open = () => setOpen(true);
    return (
      <View {...{ onKeyDownCapture: open }}>
        <Pressable
          role="button"
          aria-label="message"
          delayLongPress={100}
          onLongPress={open}
          style={{ height: 40, width: 200 }}
        />
      </View>
    );
  }
  const screen = await render(<Page />);
  return { calls, button: (name: string) => screen.getByRole('button', { name }) };
}

test('the finger that opened a menu presses nothing in it', async () => {
  const { calls, button } = await setUp();
  const lift = await touch(button('message'));
  await expect.element(button('delete')).toBeVisible();
  await lift();
  await (await touch(button('reply')))();
  await expect.poll(() => calls).toContain('reply');
  expect(calls).toEqual(['reply']);
});

test('nor does the key, however long it is held', async () => {
  const { calls, button } = await setUp();
  (button('message').element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter>5/}');
  await expect.element(button('delete')).toHaveFocus();
  await userEvent.keyboard('{Tab}{Enter}');
  expect(calls).toEqual(['reply']);
});

test('what moves on below the mouse is pressed all the same, and nothing else', async () => {
  const calls: string[] = [];
  const row = (name: string) => (
    <Pressable
      role="button"
      aria-label={name}
      onPress={() => calls.push(name)}
      style={{ height: 40, width: 200 }}
    />
  );
  const page = (top: number) => (
    <View style={{ marginTop: top }}>
      {row('first')}
      {row('second')}
    </View>
  );
  const screen = await render(page(80));
  const first = screen.getByRole('button', { name: 'first' });
  const release = await holdMouse(first);
  await screen.rerender(page(40));
  await release();
  await first.click();
  expect(calls).toEqual(['first', 'first']);
});

test('of a double press, the second half presses nothing on the page that the first one opened', async () => {
  const calls: string[] = [];
  function Pages() {
    const [name, setName] = useState('first');
    const next = { first: 'second', second: 'third', third: 'first' }[name] ?? '';
    const press = () => {
      calls.push(name);
      setName(next);
    };
    return (
      <Pressable
        key={name}
        role="button"
        aria-label={name}
        onPress={press}
        style={{ height: 40, width: 200 }}
      />
    );
  }
  const screen = await render(<Pages />);
  const button = (name: string) => screen.getByRole('button', { name });
  const now = Date.now() / 1000;
  const tap = async (name: string, time: number) => {
    await expect.element(button(name)).toBeVisible();
    await (await touch(button(name), time))();
  };
  await tap('first', now);
  await tap('second', now + 0.2);
  await tap('second', now + 1);
  await button('third').dblClick();
  await button('first').click();
  expect(calls).toEqual(['first', 'second', 'third', 'first']);
});

test('nor does it close the sheet that the first half opened', async () => {
  const onClose = vi.fn();
  function Page() {
    const [isOpen, setOpen] = useState(false);
    return (
      <>
        <Pressable
          role="button"
          aria-label="open"
          onPress={() => setOpen(true)}
          style={{ height: 40, width: 200 }}
        />
        {isOpen && <Pressable onPress={onClose} style={StyleSheet.absoluteFill} />}
      </>
    );
  }
  const screen = await render(<Page />);
  await screen.getByRole('button', { name: 'open' }).dblClick();
  expect(onClose).not.toHaveBeenCalled();
});
