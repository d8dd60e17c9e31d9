/**
 * Makes the browser's camera show a picture from now on, given by its URL. The function uses
 * nothing from outside, so Playwright can run it in a page: `page.evaluate(feedCamera, address)`.
 */
export function feedCamera(address: string): void {
  const seen: { cameraPicture?: HTMLImageElement } = Object(window);
  seen.cameraPicture = new Image();
  seen.cameraPicture.src = address;

  navigator.mediaDevices.getUserMedia = async (wanted) => {
    const canvas = document.createElement('canvas');
    // Like browsers, this delivers a small picture unless the page asks for a larger one.
    const { width, height } = Object.assign(canvas, { width: 640, height: 480 }, wanted?.video);
    // From where people hold their phone, a code on another one takes a quarter of the width.
    const side = width / 4;
    // The picture must be drawn again and again, because a canvas that doesn't change produces no
    // frames.
    const timer = setInterval(() => {
      const paper = canvas.getContext('2d');
      const picture = seen.cameraPicture;
      if (!paper || !picture?.complete) return;
      paper.fillStyle = '#FFFFFF';
      paper.fillRect(0, 0, width, height);
      paper.drawImage(picture, (width - side) / 2, (height - side) / 2, side, side);
    }, 50);

    const stream = canvas.captureStream();
    for (const track of stream.getTracks()) {
      const stop = track.stop.bind(track);
      track.stop = () => {
        clearInterval(timer);
        stop();
      };
    }
    return stream;
  };
}
