import { DIRECTION_MARKS } from '@/lib/person-name';

export interface FileNameDisplay {
  stem: string;
  /** The ending before the last, such as ".tar". */
  qualifier: string;
  extension: string;
}

/** Names come from others: marks that change what is read are shown instead. */
export const formatFileNameForDisplay = (name: string): string =>
  name.replace(DIRECTION_MARKS, (mark) => {
    const code = mark.charCodeAt(0).toString(16).toUpperCase().padStart(4, '0');
    return `[U+${code}]`;
  });

export function splitFileNameDisplay(name: string): FileNameDisplay {
  const last = name.lastIndexOf('.');
  if (last <= 0 || last === name.length - 1) return { stem: name, qualifier: '', extension: '' };
  const before = name.lastIndexOf('.', last - 1);
  // After "Inc. " a sentence goes on: as an ending it would push out the beginning of the name.
  const end = before > 0 && /^\.\S+$/.test(name.slice(before, last)) ? before : last;
  return {
    stem: name.slice(0, end),
    qualifier: name.slice(end, last),
    extension: name.slice(last),
  };
}
