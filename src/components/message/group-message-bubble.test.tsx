import type { ComponentProps } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { canonicalDid } from '@/lib/did';
import type { ChatMessage } from '@/services/chat/chat-records';
import { frameMention } from '@/services/chat/codecs/mentions';
import { rowId } from '@/services/chat/messages/chat-fixture';
import { longPress } from '../../../test/long-press';
import { GroupMessageBubble } from './group-message-bubble';

const ME = canonicalDid('1'.repeat(32));
const BEN = canonicalDid('2'.repeat(32));
const KEY = 'c'.repeat(64);

const usePersonAvatar = vi.hoisted(() => vi.fn((did = '') => ({ did })));
vi.mock('@/state/chats', () => ({}));
vi.mock('@/services/relay/receipt-diagnostics', () => ({ noteReceiptCommit: () => {} }));
vi.mock('./group-invite-card', () => ({ GroupInviteCard: () => null }));
vi.mock('./contact-card', () => ({ ContactCard: () => null }));
vi.mock('@/hooks/use-person', () => ({
  usePersonAvatar,
  usePersonName: (did?: string) => (did === BEN ? 'Ben' : did === ME ? 'Mia' : ''),
}));
vi.mock('@/components/avatar/avatar', () => ({
  Avatar: ({ did }: { did: string }) => (
    <canvas data-testid="avatar" title={did} width={36} height={36} />
  ),
}));

type Props = Partial<ComponentProps<typeof GroupMessageBubble>>;

async function show(message: Partial<ChatMessage>, props: Props = {}) {
  const handlers = { onLongPress: vi.fn(), onResend: vi.fn(), onRetry: vi.fn() };
  const screen = await render(
    <div style={{ width: 360 }}>
      <GroupMessageBubble
        message={{ id: rowId('a:1'), fromMe: false, text: '你好', ts: 0, ...message }}
        showAvatar
        showName
        selfDid={ME}
        {...handlers}
        {...props}
      />
    </div>,
  );
  const faces = screen.getByTestId('avatar').elements();
  return { ...handlers, screen, faces: faces.map((face) => face.getAttribute('title')) };
}

const anonymous = { senderDid: BEN, senderSignPub: KEY, pseudonym: 'gblpk' };
const self = { selfSignPub: KEY, selfPseudonym: 'mnxqz' };

test.each([
  ['a member', { senderDid: BEN }, {}, 'Ben', BEN],
  ['a member of a private group', anonymous, {}, 'gblpk', KEY],
  ['oneself in a private group', { fromMe: true }, self, 'mnxqz', KEY],
  ['oneself in another one', { fromMe: true }, {}, null, null],
  ['an own message that can’t be read', { fromMe: true, undecryptable: true }, {}, 'Mia', ME],
])('shows %s', async (_name, message, props, name, face) => {
  usePersonAvatar.mockClear();
  const { screen, faces } = await show(message, props);
  expect(faces).toEqual(face ? [face] : []);
  for (const known of ['Ben', 'gblpk', 'mnxqz', 'Mia']) {
    expect(screen.getByText(known, { exact: true }).elements()).toHaveLength(
      known === name ? 1 : 0,
    );
  }
  // In a private group, the person behind a signing key must stay unknown.
  if (face === KEY) expect(usePersonAvatar.mock.calls.flat()).not.toContain(BEN);
});

test('in a private group, one’s own reaction shows the same face as one’s texts', async () => {
  const { faces } = await show({ ...anonymous, reactions: { me: ['👍'] } }, self);
  expect(new Set(faces)).toEqual(new Set([KEY]));
});

test('an own text that couldn’t be sent says so', async () => {
  const { screen, onResend } = await show({ fromMe: true, status: 'failed' });
  await expect.element(screen.getByText('发送失败').last()).toBeVisible();
  await screen.getByText('你好').click();
  expect(onResend).toHaveBeenCalledOnce();
});

test('a mention and an avatar lead to people, and a long press on an avatar mentions', async () => {
  const presses = { onMentionPress: vi.fn(), onAvatarPress: vi.fn(), onAvatarLongPress: vi.fn() };
  const text = frameMention('嗨 @Ann', [{ did: ME, start: 2, end: 6 }]);
  const { screen, onLongPress } = await show({ senderDid: BEN, text }, presses);
  await screen.getByText('@Ann').click();
  expect(presses.onMentionPress.mock.calls).toEqual([[ME]]);

  const avatar = screen.getByRole('button', { name: 'Ben' });
  await avatar.click();
  expect(presses.onAvatarPress).toHaveBeenCalledOnce();
  await longPress(avatar, 450);
  expect(presses.onAvatarLongPress).toHaveBeenCalledOnce();
  expect(presses.onAvatarPress).toHaveBeenCalledOnce();
  expect(onLongPress).not.toHaveBeenCalled();
});

test('long words stay within the page, beside the avatar', async () => {
  const text = 'https://example.com/'.concat('long'.repeat(60));
  const { screen } = await show({ senderDid: BEN, text });
  const { left, right } = screen.getByText(text).last().element().getBoundingClientRect();
  expect(left).toBeGreaterThan(16 + 36);
  expect(right).toBeLessThanOrEqual(screen.container.getBoundingClientRect().left + 360 - 16);
});
