/** Gives what the first QR code in the picture says. */
export async function readQrCode(picture: HTMLVideoElement | Blob): Promise<string | null> {
  // A megabyte, which only those who scan need to load.
  const { qrDetector } = await import('./qr-detector');
  const [found] = await qrDetector.detect(picture);
  return found?.rawValue ?? null;
}
