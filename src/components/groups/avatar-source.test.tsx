import { useState } from 'react';
import { expect, test, vi } from 'vitest';
import { openRoute } from '@/app.test/open-route';
import { createDeferred } from '@/lib/deferred';
import { AvatarSource } from './avatar-source';

const fetched = createDeferred<string>();
vi.mock('@/hooks/use-recent-photos', () => ({
  useRecentPhotos: () => ({
    photos: [{ id: '1', uri: '', width: 3 }],
    fileOf: () => fetched.promise,
  }),
}));

test('a photo that takes long to come is taken once, however often it is tapped', async () => {
  const onPickAsset = vi.fn();
  function Page() {
    const [isOpen, setOpen] = useState(true);
    const others = { seed: '', onCamera: vi.fn(), onChooseBuiltin: vi.fn() };
    return <AvatarSource {...{ ...others, isOpen, onPickAsset }} onClose={() => setOpen(false)} />;
  }
  const screen = await openRoute(Page, '/profile');
  const photo = screen.getByRole('button', { name: '图片' });
  await photo.click();
  await photo.click();
  fetched.resolve('file:///1.jpg');
  await expect.element(photo).not.toBeInTheDocument();
  expect(onPickAsset.mock.calls).toEqual([[{ uri: 'file:///1.jpg', width: 3 }]]);
});
