import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { ringback, ringtone } from './call-native';

test('a call that rings shakes the phone once somebody has touched the page', async () => {
  const touch = vi.spyOn(navigator, 'userActivation', 'get');
  const vibrate = vi.spyOn(navigator, 'vibrate').mockReturnValue(true);

  touch.mockReturnValue({ hasBeenActive: false, isActive: false });
  await ringtone.start({ sound: false, vibrate: true });
  await ringtone.stop();
  expect(vibrate).not.toHaveBeenCalled();

  touch.mockReturnValue({ hasBeenActive: true, isActive: true });
  await ringtone.start({ sound: false, vibrate: true });
  expect(vibrate).toHaveBeenCalledOnce();
});

test('in Safari, every call is heard once somebody has clicked anywhere', async () => {
  // Safari plays only what was loaded during a click.
  const loaded = new Set<HTMLMediaElement>();
  const media = HTMLMediaElement.prototype;
  const { load, play } = media;
  vi.spyOn(media, 'load').mockImplementation(function (this: HTMLMediaElement) {
    if (window.event?.type === 'click') loaded.add(this);
    load.call(this);
  });
  vi.spyOn(media, 'play').mockImplementation(async function (this: HTMLMediaElement) {
    if (!loaded.has(this)) throw new DOMException('no click', 'NotAllowedError');
    await play.call(this);
  });
  const heard = () => [...loaded].filter(({ paused }) => !paused).map(({ src }) => src);
  const ring = () => ringtone.start({ sound: true, vibrate: false });

  await expect(ring()).rejects.toThrow('no click');
  await userEvent.click(document.body);
  for (let call = 1; call <= 2; call += 1) {
    await ring();
    expect(heard()).toEqual([expect.stringContaining('ringtone')]);
    await ringtone.stop();
    await ringback.start(false);
    expect(heard()).toEqual([expect.stringContaining('ringback')]);
    await ringback.stop();
    expect(heard()).toEqual([]);
  }
  // The play key of headphones finds nothing that it could start again.
  expect([...loaded].map(({ src }) => src)).toEqual(['', '']);
});
