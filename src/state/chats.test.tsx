import { Text } from 'react-native';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { newDid } from '@/app.test/new-did';
import {
  addConversation,
  appendIncomingMessage,
  conversationSessionId,
  login,
  requestLocate,
  updateRemark,
  useAuth,
  useConversation,
  useConversations,
  useLocateTarget,
  useTotalUnread,
  waitForLocalAccountData,
} from './chats';
import { setHidden } from './conv-prefs';

const ANN = newDid('a');
const BEN = `did:zq:${'b'.repeat(32)}`;

function Screen() {
  const [first] = useConversations();
  const name = useConversation(first?.id ?? '')?.name;
  const { did } = useAuth();
  const { msgId, nonce } = useLocateTarget() ?? {};
  return <Text>{[did.at(-1), name, useTotalUnread(), msgId, nonce].join(' ')}</Text>;
}

test('screens follow whoever is signed in, the chats and what is hidden', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { container } = await render(<Screen />);
  const shows = (text: string) => expect.poll(() => container.textContent).toBe(text);
  login('google', ANN);
  await expect.poll(() => waitForLocalAccountData(ANN)).toBe(true);
  await shows('a  0  ');

  const id = addConversation(BEN, 'Ben');
  const order = { l: 1, c: 0, dev: 'd1', seq: 1 };
  appendIncomingMessage(BEN, { id: 'd1:1', text: 'hi', ts: 1, order });
  await shows('a Ben 1  ');
  updateRemark(id, 'Benny');
  setHidden(conversationSessionId(id) ?? '', true);
  await shows('a Benny 0  ');
  requestLocate(id, 'd1:1');
  requestLocate(id, 'd1:1');
  await shows('a Benny 0 d1:1 2');
});
