const UNITS = ['KB', 'MB', 'GB', 'TB'];

/** For example "1.3 KB", "25.0 MB" or "512 MB". */
export function formatBytes(bytes: number | undefined): string {
  if (!bytes || !(bytes > 0)) return '0 B';
  if (bytes < 1024) return `${bytes} B`;
  let value = bytes / 1024;
  let unit = 0;
  while (value >= 1024 && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${value >= 100 ? Math.round(value) : value.toFixed(1)} ${UNITS[unit]}`;
}
