export const MEETING_CAPACITY = 20;

/**
 * The longest time that an invite rings. If it arrives within this time after the user accepted the
 * meeting in a notification, the app joins without asking again.
 */
export const INVITE_FRESH_MS = 60_000;

/**
 * How many videos `planVideoSubscriptions` chooses while the members are shown as a list. Only the
 * first of them may come in high quality, all others come in medium quality.
 */
export const VIDEO_TILE_MAX = 3;
