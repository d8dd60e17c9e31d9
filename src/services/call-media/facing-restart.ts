export type CameraFacing = 'front' | 'back';

/**
 * A running camera has to be restarted to switch between front and back. Enabling it again isn't
 * enough.
 */
export const needsFacingRestart = (
  hadCamera: boolean,
  requested: CameraFacing | undefined,
  current: CameraFacing | null,
): boolean => hadCamera && requested !== undefined && requested !== current;
