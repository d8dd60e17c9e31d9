/** Half a frame: shorter than anybody notices. */
const SLICE_MS = 8;

/**
 * For long work in small steps. Await it between them: it lets others have the thread whenever the
 * steps have held it for a while, and costs nothing otherwise.
 */
export function createBreather({
  now = () => performance.now(),
  pause = () => new Promise<void>((resolve) => setTimeout(resolve, 0)),
} = {}) {
  let since = now();

  return async (): Promise<void> => {
    if (now() - since < SLICE_MS) return;
    await pause();
    since = now();
  };
}
