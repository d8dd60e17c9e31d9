/**
 * Reports progress that never decreases, although a repeated request starts at 0 again. Nothing is
 * reported after an abort.
 */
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
