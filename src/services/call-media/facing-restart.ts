export type CameraFacing = 'front' | 'back';

/** A camera that already runs keeps its side when it is enabled again. */
export const needsFacingRestart = (
  hadCamera: boolean,
  requested: CameraFacing | undefined,
  current: CameraFacing | null,
): boolean => hadCamera && requested !== undefined && requested !== current;
