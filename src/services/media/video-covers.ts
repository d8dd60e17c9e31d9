export const VIDEO_COVER_CANCELLED = 'VIDEO_COVER_CANCELLED';

export interface CoverOptions {
  attempts?: number;
  signal?: AbortSignal;
}

export declare function extractWithRetry(
  uri: string,
  attempts: number,
  signal: AbortSignal,
): Promise<string>;
export declare function shareCoverTask(
  key: string,
  run: (signal: AbortSignal) => Promise<string>,
  signal?: AbortSignal,
): Promise<string>;
export declare function resolveVideoCover(uri: string, options?: CoverOptions): Promise<string>;
