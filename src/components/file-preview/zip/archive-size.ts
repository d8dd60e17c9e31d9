const KB = 1024;
const MB = KB * KB;

/** The size of a file as it is shown in archives and for files without a preview. */
export function formatArchiveSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${Math.round(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}
