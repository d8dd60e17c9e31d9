import { createRef } from 'react';
import { expect, test, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { QrCode, type QrCodeHandle } from '@/platform/views/qr-code';
import { feedCamera } from '../../../test/feed-camera';
import { CameraView } from './camera.web';

test('the camera reads even a dense code while somebody listens', async () => {
  const text = `kelbo://did/${'0123456789abcdef'.repeat(80)}`;
  const code = createRef<QrCodeHandle>();
  await render(<QrCode ref={code} text={text} size={600} />);
  feedCamera(`data:image/png;base64,${await code.current?.toPng()}`);

  const onCode = vi.fn();
  const screen = await render(<CameraView facing="back" onCode={onCode} />);
  await expect.poll(() => onCode.mock.calls.length).toBeGreaterThan(1);
  expect(onCode).toHaveBeenCalledWith(text);

  await screen.rerender(<CameraView facing="back" />);
  onCode.mockClear();
  await new Promise((resolve) => setTimeout(resolve, 400));
  expect(onCode).not.toHaveBeenCalled();
});
