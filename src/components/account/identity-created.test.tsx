import { expect, test, vi } from 'vitest';
import { newDid } from '@/app.test/new-did';
import { openRoute } from '@/app.test/open-route';
import { IdentityCreated } from './identity-created';

test('whoever has made an identity in a browser is asked about notifications', async () => {
  const requestPermission = vi.fn(async () => 'default');
  vi.stubGlobal('Notification', { permission: 'default', requestPermission });
  const { getByRole } = await openRoute(
    () => <IdentityCreated did={newDid()} ownerName="Ada" onStart={() => {}} />,
    '/created',
  );
  await getByRole('button', { name: '开始聊天' }).click();
  await expect.poll(() => requestPermission).toHaveBeenCalledOnce();
});
