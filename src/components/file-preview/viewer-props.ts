import type { RefObject } from 'react';
import type { SearchResult } from './pages/document-attempt';

/** Props that the preview sheet passes to every document viewer. */
export interface ViewerProps {
  uri: string;
  name: string;
  /** Reports the error's code. A message about the failure then replaces the viewer. */
  onError(code: string): void;
}

/**
 * The reading position. It outlives the viewer, which is removed while the screen of a call covers
 * the preview.
 */
export type DocumentPlace = RefObject<unknown>;

/**
 * A request to go to the next or the previous hit. Each request has a higher number, and 0 means
 * none.
 */
export interface SearchMove {
  sequence: number;
  delta: 1 | -1;
}

/** Props for viewers in which a document can be searched and zoomed. */
export interface SearchableViewerProps extends ViewerProps {
  zoomPercent: number;
  documentPlace?: DocumentPlace;
  searchQuery: string;
  searchMove: SearchMove;
  onSearchResult(result: SearchResult): void;
}
