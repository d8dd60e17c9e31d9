import { useState } from 'react';
import type { SearchResult } from '@/components/file-preview/pages/document-attempt';
import type { DocumentPlace, SearchMove } from '@/components/file-preview/viewer-props';
import type { VideoPlace } from '@/components/media/video/use-video-place';
import { hasPdfView } from '@/platform/views/pdf-view';

const ZOOM = { least: 50, most: 200, step: 10 };

const NOT_SEARCHED = {
  query: '',
  result: { current: 0, total: 0 } as SearchResult,
  move: { sequence: 0, delta: 1 } as SearchMove,
};

const afresh = () => ({
  isMenuOpen: false,
  isSearching: false,
  ...NOT_SEARCHED,
  /** Zoom in percent. */
  zoom: 100,
  /**
   * Whether the web viewer shows PDFs, and not the system's viewer. It takes over when the user
   * searches or presses a zoom button: the system's viewer has no search, and zooms only by
   * gestures.
   */
  usesWebPdf: !hasPdfView,
  /** Why the file, or the entry of an archive, couldn't be shown. */
  error: undefined as unknown,
  videoPlace: { current: 0 } as VideoPlace,
  documentPlace: { current: undefined } as DocumentPlace,
});

/** How the user looks at the file on the sheet: search, zoom and reading position. */
export function useDocumentView() {
  const [view, setView] = useState(() => ({ ...afresh(), attempt: 0 }));
  const change = (next: Partial<typeof view>) => setView((now) => ({ ...now, ...next }));

  return {
    ...view,
    /**
     * Starts a new viewer for another file, without the search, zoom and position of the last one.
     */
    restart: () => setView(({ attempt }) => ({ ...afresh(), attempt: attempt + 1 })),
    /** Starts a new viewer for the same file, at the same zoom and reading position. */
    retry: () => setView((now) => ({ ...now, attempt: now.attempt + 1, error: undefined })),
    fail: (error: unknown) =>
      change({ ...NOT_SEARCHED, error, isMenuOpen: false, isSearching: false }),

    showMenu: (isMenuOpen: boolean) => change({ isMenuOpen }),
    zoomBy: (direction: 1 | -1) =>
      setView((now) => ({ ...now, usesWebPdf: true, zoom: zoomed(now.zoom, direction) })),

    openSearch: () =>
      change({ ...NOT_SEARCHED, isMenuOpen: false, isSearching: true, usesWebPdf: true }),
    closeSearch: () => change({ ...NOT_SEARCHED, isSearching: false }),
    search: (query: string) => change({ query, result: NOT_SEARCHED.result }),
    found: (result: SearchResult) => change({ result }),
    moveBy: (delta: 1 | -1) =>
      setView((now) => ({ ...now, move: { sequence: now.move.sequence + 1, delta } })),
  };
}

export type DocumentView = ReturnType<typeof useDocumentView>;

const zoomed = (percent: number, direction: 1 | -1) =>
  Math.min(ZOOM.most, Math.max(ZOOM.least, percent + direction * ZOOM.step));
