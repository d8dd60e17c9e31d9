import { View } from 'react-native';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { Pressable } from './pressable.web';

test('the area around a button belongs to it, but never a part of its neighbour', async () => {
  const button = { height: 40, width: 40 };
  await render(
    <View style={{ flexDirection: 'row', left: 50, position: 'absolute', top: 50 }}>
      <Pressable aria-label="video" hitSlop={6} style={button} />
      <Pressable aria-label="voice" hitSlop={6} style={button} />
    </View>,
  );
  const at = (x: number, y: number) =>
    document.elementFromPoint(x, y)?.closest('[aria-label]')?.getAttribute('aria-label');
  expect([at(45, 70), at(70, 95), at(88, 70), at(92, 70), at(135, 70), at(137, 70)]).toEqual([
    ...['video', 'video', 'video', 'voice', 'voice', undefined],
  ]);
});
