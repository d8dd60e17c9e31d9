import { expect, test, vi } from 'vitest';
import { hasMicrophone } from './has-microphone';

test.each([
  ['can be used', 'granted', new MediaStream(), true],
  ['is refused by the user', 'denied', new DOMException('', 'NotAllowedError'), true],
  ['is blocked by the system', 'granted', new DOMException('', 'NotAllowedError'), false],
  ['is held by another program', 'granted', new DOMException('', 'NotReadableError'), false],
  ['is missing', 'prompt', new DOMException('', 'NotFoundError'), false],
])('a microphone that %s', async (_, state, answer, expected) => {
  const { mediaDevices, permissions } = navigator;
  vi.spyOn(permissions, 'query').mockResolvedValue({ state } as PermissionStatus);
  vi.spyOn(mediaDevices, 'enumerateDevices').mockResolvedValue([]);
  vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation(async () => {
    if (answer instanceof DOMException) throw answer;
    return answer;
  });
  expect(await hasMicrophone()).toBe(expected);
});
