import { expect, test } from 'vitest';
import { getEncoder } from './audio-encoder.web';

test('whoever loses the connection while the encoder is on its way learns of it at once', async () => {
  const encoder = getEncoder();
  dispatchEvent(new Event('offline'));
  await expect(encoder).rejects.toThrow('no connection');
});
