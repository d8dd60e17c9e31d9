import { expect, test } from 'vitest';
import AvatarPickScreen from '@/app/avatar-pick';
import { takeAvatarPickResult } from '@/state/avatar-pick-result';
import { openRoute } from './open-route';

test('each avatar has a name by which it can be chosen', async () => {
  const screen = await openRoute(AvatarPickScreen, '/avatar-pick');
  await screen.getByRole('radio', { name: '情绪 2', exact: true }).click();
  await screen.getByRole('button', { name: '设为头像' }).click();
  expect(takeAvatarPickResult()).toMatch(/mood-02$/);
});
