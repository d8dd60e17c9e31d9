export const MEETING_CAPACITY = 20;

/** How many videos the list view plans for at the same time. */
export const VIDEO_TILE_MAX = 3;
