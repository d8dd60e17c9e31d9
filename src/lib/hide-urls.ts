/** For the log: whoever has a presigned address may use it. */
export const hideUrls = (text: string): string => text.replace(/https?:\/\/[^\s)]*/gi, '[url]');
