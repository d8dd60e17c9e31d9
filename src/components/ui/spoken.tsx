import { useEffect } from 'react';
import { announce } from '@/platform/screen-reader';

/** Text that screen readers say when it appears or changes, even if their focus is elsewhere. */
export function Spoken({ text }: { text: string }) {
  useEffect(() => announce(text), [text]);
  return null;
}
