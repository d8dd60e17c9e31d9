export const MEETING_CAPACITY = 20;

/** The most videos that are received at the same time while the members are shown as a list. */
export const VIDEO_TILE_MAX = 3;
