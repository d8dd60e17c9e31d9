import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Avatar } from './avatar';
import { AvatarFill } from './avatar-fill';
import { builtinAvatarFor, builtinAvatarOf } from './builtin-avatar-uri';

const DID = `did:zq:${'7'.repeat(32)}`;
const PICTURE = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg"/>';
const drawing = (xml = '') => `data:image/svg+xml,${encodeURIComponent(xml)}`;
const seeded = drawing(builtinAvatarFor(DID).xml);

test.each([
  { name: 'nothing', props: {}, shown: seeded },
  { name: 'a picture of the app', props: { uri: 'builtin:mood-03' }, shown: 'builtin:mood-03' },
  { name: 'a picture that this app lacks', props: { uri: 'builtin:mood-99' }, shown: seeded },
  { name: 'an image and a reference', props: { uri: PICTURE, avatarRef: 'x' }, shown: PICTURE },
  { name: 'a picture on the web', props: { avatarRef: 'https://a.example/1' }, shown: seeded },
  { name: 'a reference', props: { avatarRef: 'builtin:clay-02' }, shown: 'builtin:clay-02' },
])('a person with $name', async ({ props, shown }) => {
  const { container } = await render(<Avatar did={DID} {...props} />);
  const entry = builtinAvatarOf(shown);
  await expect
    .poll(() => container.querySelector('img')?.getAttribute('src'))
    .toBe(entry ? drawing(entry.xml) : shown);
  expect(container.firstElementChild?.getBoundingClientRect().width).toBe(48);
});

test('fills a box with a picture of 62 % of its shorter side', async () => {
  const { container } = await render(
    <View style={{ height: 200, width: 300 }}>
      <AvatarFill did={DID} />
    </View>,
  );
  await expect.poll(() => container.querySelector('img')?.width).toBe(124);
});
