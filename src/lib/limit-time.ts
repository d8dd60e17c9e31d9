/**
 * Waits for the result of some work, and rejects with the given error if the time is over. The work
 * itself isn't cancelled.
 */
export async function limitTime<T>(
  promise: Promise<T>,
  ms: number,
  lateError: () => Error,
): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(lateError()), ms);
  });
  return Promise.race([promise, late]).finally(() => clearTimeout(timer));
}
