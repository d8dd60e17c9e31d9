/** People in one meeting. */
export const MEETING_CAPACITY = 20;

/** Videos of others that are received at a time. */
export const VIDEO_TILE_MAX = 3;
