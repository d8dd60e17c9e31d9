export const MEETING_CAPACITY = 20;

/**
 * How many videos get a chosen quality while the members are shown as a list. All others get a
 * medium one.
 */
export const VIDEO_TILE_MAX = 3;
