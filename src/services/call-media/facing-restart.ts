export type CameraFacing = 'front' | 'back';

/**
 * Whether the camera has to be restarted to change its side. A running camera keeps its side when
 * it is enabled again.
 */
export const needsFacingRestart = (
  hadCamera: boolean,
  requested: CameraFacing | undefined,
  current: CameraFacing | null,
): boolean => hadCamera && requested !== undefined && requested !== current;
