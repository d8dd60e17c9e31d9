import { BarcodeDetector, prepareZXingModule } from 'barcode-detector/ponyfill';
import { createRef } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import decoder from 'zxing-wasm/reader/zxing_reader.wasm';
import { QrCode, type QrCodeHandle } from './qr-code';

prepareZXingModule({ overrides: { locateFile: () => decoder } });

test('the picture can be read, also with a logo', async () => {
  const text =
    'wc:7f6e504bfad60b485450578e05678ed3e8e8c4751d3c6160be17160d63ec90f9@2?symKey=587d5484';
  const code = createRef<QrCodeHandle>();
  const logo = { source: { uri: 'data:,' }, size: 24, backgroundColor: '#FFFFFF' };
  await render(
    <QrCode ref={code} text={text} size={240} quietZone={16} errorLevel="Q" logo={logo} />,
  );

  const png = await code.current?.toPng();
  const picture = await (await fetch(`data:image/png;base64,${png}`)).blob();
  const [found] = await new BarcodeDetector({ formats: ['qr_code'] }).detect(picture);
  expect(found?.rawValue).toBe(text);
});
