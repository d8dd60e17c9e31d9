import type { ReactNode } from 'react';

interface Props {
  /** A preview belongs to the page on which it was opened. */
  scopeKey: string;
  children: ReactNode;
}

/** Shows received files above the pages. There are none yet. */
export const FilePreviewProvider = ({ children }: Props) => children;
