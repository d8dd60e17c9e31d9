export const twoDigits = (number: number): string => String(number).padStart(2, '0');

/** "1:05", as recordings show it. */
export const clipTime = (seconds: number): string =>
  `${Math.floor(seconds / 60)}:${twoDigits(seconds % 60)}`;

/** "01:05". The minutes go on after an hour. */
export const minutesAndSeconds = (seconds: number): string =>
  `${twoDigits(Math.floor(seconds / 60))}:${twoDigits(seconds % 60)}`;

/** "01:05", and "1:02:05" from an hour on. */
export function hoursToSeconds(seconds: number): string {
  const hours = Math.floor(seconds / 3600);
  return (hours > 0 ? `${hours}:` : '') + minutesAndSeconds(seconds % 3600);
}
