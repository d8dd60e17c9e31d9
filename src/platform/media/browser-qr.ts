/** Resolves to the text of the first QR code in the picture. */
export async function readQrCode(picture: HTMLVideoElement | Blob): Promise<string | null> {
  // The detector is about a megabyte, so it is loaded only when somebody scans.
  const { qrDetector } = await import('./qr-detector');
  const [found] = await qrDetector.detect(picture);
  return found?.rawValue ?? null;
}
