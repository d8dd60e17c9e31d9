/** Removes addresses from a text for the log, because anybody could use a presigned one. */
export const hideUrls = (text: string): string => text.replace(/https?:\/\/[^\s)]*/gi, '[url]');
