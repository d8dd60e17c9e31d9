import type { RefObject } from 'react';
import type { SearchResult } from './pages/document-attempt';

/** What the preview sheet hands to every viewer of a document. */
export interface ViewerProps {
  uri: string;
  /** Shown where a password is asked for. */
  name: string;
  /** With the code of the failure, after which the viewer is replaced. */
  onError(code: string): void;
}

/** Where somebody reads. Its owner stays when a call takes the document off the screen. */
export type DocumentPlace = RefObject<unknown>;

/** A wish to go to the next hit or the one before. Each has a higher number; 0 stands for none. */
export interface SearchMove {
  sequence: number;
  delta: 1 | -1;
}

/** To viewers in which a document can be searched and enlarged. */
export interface SearchableViewerProps extends ViewerProps {
  zoomPercent: number;
  documentPlace?: DocumentPlace;
  searchQuery: string;
  searchMove: SearchMove;
  onSearchResult(result: SearchResult): void;
}
