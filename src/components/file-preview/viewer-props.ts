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

/** To viewers in which a document can be searched and enlarged. */
export interface SearchableViewerProps extends ViewerProps {
  zoomPercent: number;
  searchQuery: string;
  searchMove: SearchMove;
  onSearchResult(result: SearchResult): void;
}
