export const twoDigits = (number: number): string => String(number).padStart(2, '0');

/** The length of a recording, such as "1:05". */
export const clipTime = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`;

/** For example "01:05". After an hour the minutes go on beyond 59. */
export const minutesAndSeconds = (seconds: number): string =>
  `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}`;

/** For example "01:05", or "1:02:05" from an hour on. */
export function hoursToSeconds(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  return (hours > 0 ? `${hours}:` : '') + minutesAndSeconds(seconds % 3600);
}
