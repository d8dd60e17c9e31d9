import type { RefObject } from 'react';
import type { SearchMove } from './local-document-web-view';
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

/** To viewers in which a document can be searched and enlarged. */
export interface SearchableViewerProps extends ViewerProps {
  zoomPercent: number;
  documentPlace?: DocumentPlace;
  searchQuery: string;
  searchMove: SearchMove;
  onSearchResult(result: SearchResult): void;
}
