export const MEETING_CAPACITY = 20;

/**
 * How many videos `planVideoSubscriptions` chooses while the members are shown as a list. Only the
 * first of them may come in high quality, all others come in medium quality.
 */
export const VIDEO_TILE_MAX = 3;
