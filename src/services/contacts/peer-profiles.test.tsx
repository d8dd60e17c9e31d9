import { Text } from 'react-native';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { canonicalDid } from '@/lib/did';
import { addContact, displayContactName, useContacts } from '@/state/contacts';
import { usePeerAvatarRef, usePeerCard } from './peer-profiles';

const ANN = canonicalDid('a'.repeat(32));

const fetchPeerCard = vi.hoisted(() =>
  vi.fn(async () => ({ nickname: 'Ann', avatarRef: 'avatar/1' })),
);
vi.mock('./contact-service', async (load) => ({ ...(await load<object>()), fetchPeerCard }));

function Person({ enabled = true }) {
  const nickname = usePeerCard(ANN, enabled)?.nickname ?? 'nobody';
  const contacts = useContacts().map(displayContactName);
  return <Text>{[nickname, usePeerAvatarRef(ANN, enabled), ...contacts].join(' ')}</Text>;
}

test('whoever is shown is asked for once, and gets a name and a picture', async () => {
  const { container, rerender } = await render(<Person enabled={false} />);
  expect(container.textContent).toBe('nobody ');
  expect(fetchPeerCard).not.toHaveBeenCalled();

  await rerender(<Person />);
  await expect.poll(() => container.textContent).toBe('Ann avatar/1');
  addContact(ANN, 'Annie');
  addContact(canonicalDid('b'.repeat(32)), 'Ben', 1);
  await expect.poll(() => container.textContent).toBe('Ann avatar/1 Ben Annie');
  await render(<Person />);
  expect(fetchPeerCard).toHaveBeenCalledOnce();
});
