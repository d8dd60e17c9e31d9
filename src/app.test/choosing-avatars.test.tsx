import type { ComponentType } from 'react';
import { beforeAll, expect, test, vi } from 'vitest';
import GroupNewMetaScreen from '@/app/group-new-meta';
import ProfileScreen from '@/app/profile';
import { newDid } from './new-did';
import { openRoute } from './open-route';
import { signIn } from './sign-in';

// An uploaded picture would need a server.
vi.mock('@/state/my-profile', async (original) => ({
  ...(await original<object>()),
  uploadAvatar: () => new Promise(() => {}),
}));

const DRAWING = new File(['<svg xmlns="http://www.w3.org/2000/svg"/>'], 'a.svg', {
  type: 'image/svg+xml',
});

beforeAll(() => signIn(newDid()));

async function photo(): Promise<File> {
  const canvas = new OffscreenCanvas(30, 20);
  canvas.getContext('2d');
  return new File([await canvas.convertToBlob()], 'a.png', { type: 'image/png' });
}

test.each<[string, ComponentType, string, string]>([
  ['one’s own', ProfileScreen, '/profile', '更换头像'],
  ['a new private group’s', GroupNewMetaScreen, '/group-new-meta?priv=1', '点击设置群头像'],
])('a file that can’t be drawn doesn’t become %s picture, a photo does', async (...row) => {
  const [, Screen, address, opener] = row;
  const screen = await openRoute(Screen, address);
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  const chosen = () => button(opener).element().querySelector('img[src^="blob:"]');

  async function choose(file: File) {
    // Tests can't open the browser's file dialog.
    vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (
      this: HTMLInputElement,
    ) {
      const transfer = new DataTransfer();
      transfer.items.add(file);
      this.files = transfer.files;
      this.dispatchEvent(new Event('change'));
    });
    await button(opener).click();
    await button('从相册中选择').click();
  }

  await choose(DRAWING);
  const refusal = screen.getByText('此图片无法显示，请选择其他图片').first();
  await expect.element(refusal).toBeVisible();
  expect(chosen()).toBeNull();
  await choose(await photo());
  await expect.poll(chosen).not.toBeNull();
});
