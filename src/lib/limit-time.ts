/** Fails with the given error when the time is over. What was waited for goes on. */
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
