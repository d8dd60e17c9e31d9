/** Retries begin anew, but what people see never goes back. Says nothing more once it is aborted. */
export function risingProgress(
  onProgress: ((progress: number) => void) | undefined,
  signal: AbortSignal,
  most = 1,
) {
  let reached = 0;
  return (progress: number): void => {
    if (signal.aborted) return;
    reached = Math.min(most, Math.max(reached, progress));
    onProgress?.(reached);
  };
}
