import { expect, test } from 'vitest';
import { addPickedFile } from './file-system.web';
import { viewableAddress } from './viewable-address.web';

test('the address of a picture that is drawn again outlasts many new ones', async () => {
  const draw = (name: string) => viewableAddress(addPickedFile(new File([name], name)));
  const friend = addPickedFile(new File(['friend'], 'friend'));
  viewableAddress(friend);
  for (let count = 1; count < 200; count++) draw(`${count}`);

  const address = viewableAddress(friend);
  for (let count = 1; count < 200; count++) draw(`${count}`);
  expect(await (await fetch(address)).text()).toBe('friend');
  draw('one too many');
  await expect(fetch(address)).rejects.toThrow();
});
