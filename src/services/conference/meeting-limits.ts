export const MEETING_CAPACITY = 20;

/**
 * While the members are shown as a list, this many videos get a quality that depends on their
 * place. All others get a medium one.
 */
export const VIDEO_TILE_MAX = 3;
