import { expect, test } from 'vitest';
import { avatarKey, receivedAvatar } from './avatar-ref';

test('a picture is one of the app’s own kinds, whatever somebody puts into their profile', () => {
  const own = [avatarKey('a'.repeat(64)), 'builtin:mood-03', 'builtin:later-99'];
  const hostile = [
    ...['file:///%', 'file://[', 'data:,', 'data:image/svg+xml,<svg/>', 'https://a.example/1'],
    ...['avatar/../../x', `avatar/${'a'.repeat(65)}`, 'builtin:%', 'builtin:', 'toString', '', 7],
  ];
  expect([...own, ...hostile].filter(receivedAvatar)).toEqual(own);
});
