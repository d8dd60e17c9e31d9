import { type ComponentProps, useRef, useState } from 'react';
import type { TextInput } from 'react-native';
import { SafeAreaInsetsContext } from 'react-native-safe-area-context';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ChatInputBar } from './chat-input-bar';

const NO_INSETS = { top: 0, bottom: 0, left: 0, right: 0 };

function Composer(props: Partial<ComponentProps<typeof ChatInputBar>>) {
  const [value, setValue] = useState('');
  const [attachOpen, setAttachOpen] = useState(false);
  const [emojiOpen, setEmojiOpen] = useState(false);
  const input = useRef<TextInput>(null);
  return (
    <SafeAreaInsetsContext value={NO_INSETS}>
      <ChatInputBar
        value={value}
        onChangeText={setValue}
        inputRef={input}
        attachOpen={attachOpen}
        emojiOpen={emojiOpen}
        onAttachOpenChange={setAttachOpen}
        onEmojiOpenChange={setEmojiOpen}
        onSend={() => {}}
        onStartRecord={() => {}}
        {...props}
      />
    </SafeAreaInsetsContext>
  );
}

async function show(props: ComponentProps<typeof Composer> = {}) {
  const screen = await render(<Composer {...props} />);
  const button = (name: string) => screen.getByRole('button', { name });
  return { screen, button, field: screen.getByTestId('chat-message-input') };
}

test('sends what is more than blanks, and else records', async () => {
  const onSend = vi.fn();
  const onStartRecord = vi.fn();
  const { button, field } = await show({ onSend, onStartRecord });
  await field.fill('  \n');
  await button('语音').click();
  expect(onStartRecord).toHaveBeenCalledOnce();
  await field.fill('你好');
  await button('发送').click();
  expect(onSend).toHaveBeenCalledOnce();
});

test('in a window half as wide as a phone, people still read what they write', async () => {
  await page.viewport(200, 400);
  const { field } = await show();
  expect(field.element().clientWidth).toBeGreaterThan(80);
  await page.viewport(402, 874);
});

test('a locked message waits, but its text can be changed', async () => {
  const { button, field } = await show({ sendLocked: true });
  await field.fill('你好');
  await expect.element(button('发送')).toBeDisabled();
  await field.fill('');
  await expect.element(button('语音')).toBeEnabled();
});

test('emoji, attachments and the keyboard take turns', async () => {
  const { button, field } = await show();
  await button('表情').click();
  await button('附件').click();
  // Opening the attachments has closed the emoji, so only the attachments' button shows a keyboard
  // now.
  await expect.element(button('表情')).toBeVisible();
  await button('键盘').click();
  await expect.element(button('附件')).toBeVisible();
  await expect.element(field).toHaveFocus();
  await button('表情').click();
  await field.click();
  await expect.element(button('表情')).toBeVisible();
});

test('the field grows up to five lines, then scrolls, and shrinks at once when emptied', async () => {
  const { screen, field } = await show();
  const height = () => field.element().clientHeight;
  await field.click();
  await userEvent.keyboard('1{Enter}2{Enter}');
  await expect.poll(height).toBe(23 + 3 * 23);
  await expect.element(field).toHaveValue('1\n2\n');
  await field.fill('1\n2\n3\n4\n5\n6\n7');
  await expect.poll(height).toBe(23 + 5 * 23);
  await expect.element(screen.getByTestId('chat-input-scroll-thumb')).toBeVisible();
  await field.fill('');
  await expect.poll(height).toBe(46);
  expect(screen.getByTestId('chat-input-scroll-thumb').elements()).toHaveLength(0);
  await field.fill('1\n2\n3\n4\n5\n6\n7');
  await expect.element(screen.getByTestId('chat-input-scroll-thumb')).toBeVisible();
});
