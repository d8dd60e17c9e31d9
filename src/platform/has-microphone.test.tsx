import { expect, test, vi } from 'vitest';
import { hasMicrophone } from './has-microphone';

test.each([
  ['can be used', new MediaStream(), true],
  ['is refused', new DOMException('', 'NotAllowedError'), true],
  ['is missing', new DOMException('', 'NotFoundError'), false],
])('where a browser lists no devices, a microphone that %s', async (_, answer, expected) => {
  const { mediaDevices } = navigator;
  vi.spyOn(mediaDevices, 'enumerateDevices').mockResolvedValue([]);
  vi.spyOn(mediaDevices, 'getUserMedia').mockImplementation(async () => {
    if (answer instanceof DOMException) throw answer;
    return answer;
  });
  expect(await hasMicrophone()).toBe(expected);
});
