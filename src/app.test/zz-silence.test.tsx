import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ConversationRow } from '@/components/chat-list/conversation-row';
import { View } from 'react-native';
vi.spyOn(console, 'warn');
test('look', async () => {
  await page.viewport(402, 500);
  const base = { avatar: <View style={{ width: 48, height: 48, backgroundColor: '#ccc', borderRadius: 24 }} />, title: 'Anna', preview: '图片', previewRaw: true, mentionedMe: false, hasDraft: false, time: '12:04', muted: false, pinned: false, unread: 0, readReceipt: false, hasUnsent: true } as const;
  const screen = await render(<View style={{ width: 402, backgroundColor: 'white' }}>
    <ConversationRow {...base} previewIcon="image" />
    <ConversationRow {...base} preview="Hello, see you" readReceipt pinned unread={3} muted />
    <ConversationRow {...base} preview="Hello" hasUnsent={false} readReceipt />
  </View>);
  await expect.element(screen.getByRole('img', { name: '发送失败' }).first()).toBeVisible();
  await page.screenshot({ path: '/tmp/silence/rows.png' });
});
