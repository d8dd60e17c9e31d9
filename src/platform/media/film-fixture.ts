import { addPickedFile } from '@/platform/storage/file-system.web';

/** Records a short video that alternates between red and blue. */
export async function film(): Promise<string> {
  const canvas = Object.assign(document.createElement('canvas'), { width: 64, height: 48 });
  const drawing = canvas.getContext('2d') as CanvasRenderingContext2D;
  const recorder = new MediaRecorder(canvas.captureStream(20));
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  const ended = new Promise((resolve) => {
    recorder.onstop = resolve;
  });
  recorder.start();
  for (let frame = 0; frame < 10; frame += 1) {
    drawing.fillStyle = frame % 2 ? 'red' : 'blue';
    drawing.fillRect(0, 0, 64, 48);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  recorder.stop();
  await ended;
  return addPickedFile(new File(pieces, 'film.webm'));
}
