const KB = 1024;
const MB = KB * KB;

/** In an archive and of files that can't be shown. */
export function formatArchiveSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${Math.round(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}
