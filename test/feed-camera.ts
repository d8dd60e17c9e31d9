/**
 * Makes the browser's camera show a picture from now on, given by its URL. The function uses
 * nothing from outside, so Playwright can run it in a page: `page.evaluate(feedCamera, address)`.
 */
export function feedCamera(address: string): void {
  const seen: { cameraPicture?: HTMLImageElement } = Object(window);
  seen.cameraPicture = new Image();
  seen.cameraPicture.src = address;

  navigator.mediaDevices.getUserMedia = async () => {
    const canvas = document.createElement('canvas');
    const { width, height } = Object.assign(canvas, { width: 640, height: 480 });
    // The picture must be drawn again and again, because a canvas that doesn't change produces no
    // frames.
    const timer = setInterval(() => {
      const paper = canvas.getContext('2d');
      const picture = seen.cameraPicture;
      if (!paper || !picture?.complete) return;
      paper.fillStyle = '#FFFFFF';
      paper.fillRect(0, 0, width, height);
      paper.drawImage(picture, width / 2 - 150, height / 2 - 150, 300, 300);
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
