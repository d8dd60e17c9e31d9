import { type ComponentProps, createContext, use } from 'react';
import { Modal } from 'react-native';

/** Whether a call lies above the pages within. */
export const CoveredPages = createContext(false);

/** What a page opens above everything else. A call would ring unseen below, so it comes first. */
export const PageModal = ({ visible = true, ...modal }: ComponentProps<typeof Modal>) => (
  <Modal {...modal} visible={!use(CoveredPages) && visible} />
);
