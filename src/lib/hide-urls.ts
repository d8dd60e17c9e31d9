/**
 * Removes addresses from a text for the log, because some of them give anybody access to a file.
 */
export const hideUrls = (text: string): string => text.replace(/https?:\/\/[^\s)]*/gi, '[url]');
