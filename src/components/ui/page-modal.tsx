import { type ComponentProps, createContext, use } from 'react';
import { useT } from '@/i18n/i18n';
import { Modal } from '@/platform/views/modal';

/** Whether a call lies above the pages within. */
export const CoveredPages = createContext(false);

interface Props extends ComponentProps<typeof Modal> {
  /** What screen readers call it, which is translated. */
  'aria-label': string;
}

/** What a page opens above everything else. A call would ring unseen below, so it comes first. */
export const PageModal = ({ visible = true, 'aria-label': label, ...modal }: Props) => (
  <Modal {...modal} aria-label={useT()(label)} visible={!use(CoveredPages) && visible} />
);
