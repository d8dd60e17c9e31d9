/** Gives what the first QR code in the picture says. */
export async function readQrCode(picture: HTMLVideoElement | Blob): Promise<string | null> {
  const [found] = await (await decoder()).detect(picture);
  return found?.rawValue ?? null;
}

let loading: ReturnType<typeof loadDecoder> | undefined;

/** A megabyte, which only those who scan need to load. */
function decoder() {
  loading ??= loadDecoder().catch((error) => {
    loading = undefined;
    throw error;
  });
  return loading;
}

async function loadDecoder() {
  const [{ BarcodeDetector, prepareZXingModule }, { default: program }] = await Promise.all([
    import('barcode-detector/ponyfill'),
    import('zxing-wasm/reader/zxing_reader.wasm'),
  ]);
  prepareZXingModule({ overrides: { locateFile: () => program } });
  return new BarcodeDetector({ formats: ['qr_code'] });
}
