import { useEffect } from 'react';
import { announce } from '@/platform/screen-reader';

/** Screen readers say it when it appears and whenever it changes, wherever they are. */
export function Spoken({ text }: { text: string }) {
  useEffect(() => announce(text), [text]);
  return null;
}
