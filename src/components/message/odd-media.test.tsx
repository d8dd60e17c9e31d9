import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { MessageBubble } from './message-bubble';

const ref = { ck: 'AAAA', nonce: 'AAAA', sha256: '../../evil', size: 5 };
const image = { ref, mediaType: 'image', mime: 'image/png' };
const MIDNIGHT = new Date(2026, 0, 1).getTime();

test.each([
  ['sides that are next to none', { ...image, w: 1e-300, h: 1e-300 }, '5 B'],
  ['an endless side', { ...image, w: 1, h: 1e308, ref: { ...ref, size: '9'.repeat(400) } }, '0:00'],
  ['a size that is none', { ...image, caption: 'hm', ref: { ...ref, size: { a: 1 } } }, 'hm'],
  [
    'sixty items of all kinds',
    {
      ...image,
      caption: 'many',
      items: Array.from({ length: 60 }, (_, index) => ({
        ref: { ...ref, size: null, sha256: index % 2 ? '' : 'c' },
        mime: index % 3 ? 'text/html' : 'video/mp4',
        durationMs: -1e300,
      })),
    },
    'many',
  ],
  [
    'a name that turns its letters around',
    { ref: { ...ref, size: -5 }, mediaType: 'file', mime: 'text/html', name: '../x\u202Efdp.exe' },
    '../x[U+202E]fdp',
  ],
])('a message with %s is shown', async (_case, frame, text) => {
  const page = await render(
    <MessageBubble
      message={{
        id: rowId('a:1'),
        fromMe: false,
        text: `\0\0media:${JSON.stringify(frame)}`,
        ts: MIDNIGHT,
      }}
      onLongPress={vi.fn()}
      onResend={vi.fn()}
      onRetry={vi.fn()}
    />,
  );
  await expect.element(page.getByText(text).first()).toBeVisible();
});
