import { Text } from 'react-native';
import { afterEach, expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { MENTION_ALL } from '@/services/chat/codecs/mentions';
import { mentionSegments, renderLinkedBody } from './linked-body';

const openUrl = vi.hoisted(() => vi.fn(async () => {}));
vi.mock('@/platform/linking', () => ({ openUrl }));

afterEach(() => {
  vi.restoreAllMocks();
});

test('links open their address, mentions tell who is meant', async () => {
  const onMention = vi.fn();
  const text = '@所有人 看 https://a.b/c😂 吧';
  const mentions = [{ did: MENTION_ALL, start: 0, end: 4 }];
  const screen = await render(<Text>{renderLinkedBody(text, mentions, onMention)}</Text>);
  expect(screen.container.textContent).toBe('@所有人 看 https://a.b/c 吧');

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  openUrl.mockRejectedValueOnce(new Error('blocked'));
  await screen.getByRole('link').click();
  expect(openUrl.mock.calls).toEqual([['https://a.b/c']]);
  await expect.poll(() => warn.mock.calls).toEqual([['[link] 打开失败:', 'blocked']]);

  await screen.getByText('@所有人').click();
  expect(onMention.mock.calls).toEqual([[MENTION_ALL]]);
});

test('an invisible mark before a link doesn’t turn its letters round', async () => {
  const text = '\u202Ehttps://e.co/moc.knab//:sptth';
  const screen = await render(<Text>{renderLinkedBody(text)}</Text>);
  const letters = screen.getByRole('link').element().firstChild as Node;
  const leftOf = (index: number) => {
    const letter = document.createRange();
    letter.setStart(letters, index);
    return letter.getBoundingClientRect().left;
  };
  expect(leftOf(0)).toBeLessThan(leftOf(10));
});

test('of overlapping mentions the first counts', () => {
  const spans = [
    { did: 'b', start: 4, end: 6 },
    { did: 'a', start: 1, end: 3 },
    { did: 'c', start: 1, end: 5 },
    { did: 'd', start: 5, end: 7 },
  ];
  expect(mentionSegments('0123456789', spans)).toEqual([
    { text: '0' },
    { text: '12', did: 'a' },
    { text: '3' },
    { text: '45', did: 'b' },
    { text: '6789' },
  ]);
});
