/**
 * Lets the browser's camera see a picture, given by its address. It stands by itself, so Playwright can
 * take it into a page: `page.evaluate(feedCamera, address)`.
 */
export function feedCamera(address: string): void {
  navigator.mediaDevices.getUserMedia = async () => {
    const picture = new Image();
    picture.src = address;
    await picture.decode();
    const canvas = document.createElement('canvas');
    const { width, height } = Object.assign(canvas, { width: 640, height: 480 });
    const draw = () => {
      const paper = canvas.getContext('2d');
      if (!paper) return;
      paper.fillStyle = '#FFFFFF';
      paper.fillRect(0, 0, width, height);
      paper.drawImage(picture, width / 2 - 150, height / 2 - 150, 300, 300);
    };
    draw();
    // Without changes there would be no frames.
    const timer = setInterval(draw, 50);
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
