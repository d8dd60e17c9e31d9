import { type ComponentProps, createContext, use } from 'react';
import { useT } from '@/i18n/i18n';
import { Modal } from '@/platform/views/modal';

/** Whether the screen of a call or meeting covers the pages inside this context. */
export const CoveredPages = createContext(false);

interface Props extends ComponentProps<typeof Modal> {
  /** The window's name for screen readers. Callers needn't translate it. */
  'aria-label': string;
}

/**
 * A window that a page opens above everything else. It hides while the screen of a call or meeting
 * is open, because it would cover that screen.
 */
export const PageModal = ({ visible = true, 'aria-label': label, ...modal }: Props) => (
  <Modal {...modal} aria-label={useT()(label)} visible={!use(CoveredPages) && visible} />
);
