/**
 * A repeated request starts at 0 again, but the reported progress never decreases. Nothing is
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
