import { expect, test } from 'vitest';
import { addPickedFile, fileSystem } from './file-system.web';
import { viewableAddress } from './viewable-address.web';

const draw = (name: string) => viewableAddress(addPickedFile(new File([name], name)));
const textAt = async (address: string) => (await fetch(address)).text();

test('the address of a picture that is drawn again outlasts many new ones', async () => {
  const friend = addPickedFile(new File(['friend'], 'friend'));
  viewableAddress(friend);
  for (let count = 1; count < 200; count++) draw(`${count}`);

  const address = viewableAddress(friend);
  for (let count = 1; count < 200; count++) draw(`${count}`);
  expect(await textAt(address)).toBe('friend');
  draw('one too many');
  await expect(fetch(address)).rejects.toThrow();
});

test('a picture keeps its address as long as it is on the page', async () => {
  const image = document.body.appendChild(new Image());
  image.src = draw('here');
  for (let count = 0; count < 200; count++) draw(`${count}`);
  expect(await textAt(image.src)).toBe('here');
  image.remove();
  draw('another');
  await expect(fetch(image.src)).rejects.toThrow();
});

test('most pictures that have just arrived leave the memory once they are stored', async () => {
  const uris = Array.from({ length: 21 }, (_, index) => `${fileSystem.cacheFolder}new-${index}`);
  const addresses = uris.map((uri) => {
    fileSystem.write(uri, new TextEncoder().encode(uri));
    return viewableAddress(uri);
  });
  await fileSystem.whenKept();
  draw('the next one');

  const [first = '', , third = ''] = addresses;
  await expect(fetch(first)).rejects.toThrow();
  expect(await textAt(third)).toBe(uris[2]);
  expect(await textAt(viewableAddress(uris[0] ?? ''))).toBe(uris[0]);
});
