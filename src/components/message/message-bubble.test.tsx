import type { ComponentProps } from 'react';
import { beforeEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { canonicalDid } from '@/lib/did';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameContactCard } from '@/services/chat/codecs/cards';
import { frameReply } from '@/services/chat/codecs/reply';
import { DEVICE, rowId } from '@/services/chat/messages/chat-fixture';
import { longPress } from '../../../test/long-press';
import { MessageBubble } from './message-bubble';

const QUOTED = rowId(`${DEVICE}:1`);
const ME = canonicalDid('1'.repeat(32));
const FRIEND = canonicalDid('2'.repeat(32));

const app = vi.hoisted(() => ({
  addConversation: vi.fn((did: string) => `conversation with ${did}`),
  push: vi.fn(),
  noteReceiptCommit: vi.fn(),
  authSnapshot: () => ({ did: canonicalDid('1'.repeat(32)) }),
}));
vi.mock('@/state/chats', () => app);
vi.mock('expo-router', () => ({ router: app }));
vi.mock('@/services/relay/receipt-diagnostics', () => app);
vi.mock('@/services/contacts/peer-profiles', () => ({
  usePeerCard: () => ({ username: 'ann' }),
  personDisplayName: () => 'Ann',
}));
vi.mock('@/hooks/use-person', () => ({ usePersonAvatar: (did: string) => ({ did }) }));
vi.mock('./group-invite-card', () => ({ GroupInviteCard: () => null }));

beforeEach(() => {
  vi.clearAllMocks();
});

type Props = Partial<ComponentProps<typeof MessageBubble>>;

async function show(message: Partial<ChatMessage>, props: Props = {}) {
  const handlers = { onLongPress: vi.fn(), onResend: vi.fn(), onRetry: vi.fn() };
  const bubble = (change: Partial<ChatMessage> = {}) => (
    <MessageBubble
      message={{ id: rowId('a:1'), fromMe: false, text: '你好', ts: 0, ...message, ...change }}
      {...handlers}
      {...props}
    />
  );
  const screen = await render(bubble());
  return {
    ...handlers,
    screen,
    change: (next: Partial<ChatMessage>) => screen.rerender(bubble(next)),
  };
}

test('only a failed message is sent again by a tap', async () => {
  const { screen, onResend, change } = await show({ fromMe: true, status: 'read' });
  await screen.getByText('你好').click();
  expect(onResend).not.toHaveBeenCalled();
  await change({ status: 'failed' });
  await expect.element(screen.getByText('发送失败').last()).toBeVisible();
  await screen.getByText('你好').click();
  expect(onResend).toHaveBeenCalledOnce();
  await change({ status: 'failed', error: 'ERR_DID_REVOKED: gone' });
  await expect.element(screen.getByText('该账号已注销').last()).toBeVisible();
});

test('a translated text that could not be sent says so', async () => {
  const translation = {
    top: '你好',
    bottom: 'Hallo',
    divider: true,
    from: '中文',
    status: '',
  } as const;
  const { screen } = await show({ fromMe: true, status: 'failed' }, { translation });
  await expect.element(screen.getByText('发送失败')).toBeVisible();
});

test('a long text is folded together with its translation', async () => {
  const long = 'Hallo\n'.repeat(40);
  const translation = { top: long, bottom: long, divider: true, from: '', status: '' } as const;
  const { screen } = await show({}, { translation });
  const height = () => screen.container.clientHeight;
  const folded = height();
  await screen.getByRole('button', { name: '展开' }).first().click();
  await expect.poll(height).toBeGreaterThan(folded + 100);
});

test('a long press opens the menu, also on a quote, and so do a right click and Enter', async () => {
  const text = frameReply('好', { id: QUOTED, sender: 'Ann', digest: '吗' });
  const onQuotePress = vi.fn();
  const { screen, onLongPress } = await show({ text }, { onQuotePress });
  await longPress(screen.getByText('好'), 350);
  expect(onLongPress).toHaveBeenCalledTimes(1);
  await longPress(screen.getByText('吗'), 350);
  expect(onLongPress).toHaveBeenCalledTimes(2);
  expect(onQuotePress).not.toHaveBeenCalled();

  await screen.getByText('好').click({ button: 'right' });
  expect(onLongPress).toHaveBeenCalledTimes(3);
  // Tab leads from the bubble to the quote, which is a button of its own. Shift and Tab lead back.
  await userEvent.keyboard('{Tab}{Enter}');
  expect(onQuotePress).toHaveBeenCalledOnce();
  await userEvent.keyboard('{Shift>}{Tab}{/Shift}{Enter}');
  expect(onLongPress).toHaveBeenCalledTimes(4);
});

const ref = { ck: 'AAAA', nonce: 'AAAA', sha256: 'a'.repeat(64), size: 5 };
const picture = { ref, mediaType: 'image', mime: 'image/png', w: 200, h: 200 };
const file = { ref, mediaType: 'file', mime: 'application/pdf', name: 'map.pdf' };

test.each([
  ['the caption of a picture', { ...picture, caption: '湖' }, '湖'],
  ['the caption of a file', { ...file, caption: '湖' }, '湖'],
  ['a picture that was not sent', picture, '重试'],
  ['an album that was not sent', { ...picture, items: [picture, picture] }, '重试'],
])('a long press on %s opens the menu', async (_place, frame, text) => {
  const { screen, onLongPress, onResend } = await show({
    ...{ fromMe: true, status: text === '重试' ? 'failed' : 'sent' },
    text: `\0\0media:${JSON.stringify(frame)}`,
  });
  await longPress(screen.getByText(text), 350);
  expect(onLongPress).toHaveBeenCalledOnce();
  expect(onResend).not.toHaveBeenCalled();
});

test('notes each receipt that reached the screen', async () => {
  const { change } = await show({ fromMe: true, status: 'sent' });
  await change({ status: 'delivered' });
  await change({ status: 'delivered', reactions: {} });
  expect(app.noteReceiptCommit.mock.calls).toEqual([
    ['a:1', 'sent'],
    ['a:1', 'delivered'],
  ]);
});

test('a reply leads to its message', async () => {
  const onQuotePress = vi.fn();
  const text = frameReply('好', { id: QUOTED, sender: 'Ann', digest: '' });
  const { screen } = await show({ text }, { onQuotePress, quoteSenderLabel: '' });
  await screen.getByText('消息').click();
  expect(onQuotePress.mock.calls).toEqual([[QUOTED]]);
});

test('a quote shows what its message says, not what the reply claims', async () => {
  const quotedMessage = { id: QUOTED, fromMe: true, text: 'Never!', ts: 0 };
  const text = frameReply('好', { id: QUOTED, sender: 'Ann', digest: 'Sell all' });
  const { screen } = await show({ text }, { quotedMessage, quoteSenderLabel: '你' });
  await expect.element(screen.getByText('Never!')).toBeVisible();
  expect(screen.getByText('Sell all').query()).toBeNull();
});

test('one’s own reactions can be taken back', async () => {
  const onRemoveReaction = vi.fn();
  const reactions = { me: ['👍'], [FRIEND]: ['👍', '🔥'] };
  const { screen } = await show({ reactions }, { onRemoveReaction, selfDid: ME });
  await expect.element(screen.getByRole('button', { name: '🔥' })).toBeDisabled();
  await screen.getByRole('button', { name: '👍' }).click();
  expect(onRemoveReaction.mock.calls).toEqual([['👍']]);
});

test('a card opens a chat, in whatever spelling its DID came', async () => {
  const text = frameContactCard({ did: FRIEND, name: '林晚秋' }).replace('did:zq', 'did:pralwen');
  const { screen, onLongPress } = await show({ text });
  await expect.element(screen.getByText('@ann · 联系人名片')).toBeVisible();
  await screen.getByRole('button', { name: '查看' }).click();
  expect(app.addConversation.mock.calls).toEqual([[FRIEND]]);
  expect(app.push).toHaveBeenCalledOnce();
  expect(onLongPress).not.toHaveBeenCalled();
});

test('a card without a DID shows nothing of itself, and has a menu', async () => {
  const text = frameContactCard({ did: FRIEND, name: '林晚秋' }).replace(FRIEND, 'did:zq:somebody');
  const { screen, onLongPress } = await show({ text });
  await longPress(screen.getByText('无法显示此内容'), 500);
  expect(onLongPress).toHaveBeenCalledOnce();
  expect(screen.container.textContent).not.toContain('林晚秋');
});
