import { DIRECTION_MARKS } from '@/lib/direction-marks';

export interface FileNameDisplay {
  stem: string;
  /** The extension before the last one, for example ".tar" in ".tar.gz". */
  qualifier: string;
  extension: string;
}

/**
 * Replaces invisible direction marks by their codes. A sender could use such marks to make a
 * harmful extension look harmless.
 */
export const formatFileNameForDisplay = (name: string): string =>
  name.replace(DIRECTION_MARKS, (mark) => {
    const code = mark.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0');
    return `[U+${code}]`;
  });

export function splitFileNameDisplay(name: string): FileNameDisplay {
  const last = name.lastIndexOf('.');
  if (last <= 0 || last === name.length - 1) return { stem: name, qualifier: '', extension: '' };
  const before = name.lastIndexOf('.', last - 1);
  // A part with a space, as in "Inc. report.pdf", isn't an extension. If it counted as one, a long
  // name would be shortened at its beginning, because extensions are shortened last.
  const end = before > 0 && /^\.\S+$/.test(name.slice(before, last)) ? before : last;
  return {
    stem: name.slice(0, end),
    qualifier: name.slice(end, last),
    extension: name.slice(last),
  };
}
