export const MEETING_CAPACITY = 20;

/**
 * How many videos get a quality of their own while the members are shown as a list. All others come
 * in medium quality.
 */
export const VIDEO_TILE_MAX = 3;
