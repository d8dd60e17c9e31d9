import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { Spinner } from '@/components/ui/spinner';
import { useLasting } from '@/lib/use-lasting';
import { type PageFailure, PageWebView, type PageWebViewHandle } from '@/platform/views/web-view';
import { C } from '@/theme/tokens';
import { createDocumentAttempt } from './pages/document-attempt';
import { type DocumentKind, documentPage } from './pages/document-page';
import { findCommand, goToCommand, moveCommand, zoomCommand } from './pages/page-commands';
import { usePreviewSession } from './preview-session-provider';
import type { SearchableViewerProps } from './viewer-props';

interface Props extends SearchableViewerProps {
  /**
   * Address of the file. Only a PDF may still need its password: Office files have been unlocked
   * before.
   */
  uri: string;
  kind: DocumentKind;
  onReady?(): void;
}

const FAILURES: Record<PageFailure, string> = {
  load: 'PREVIEW_WEB_LOAD_FAILED',
  http: 'PREVIEW_WEB_HTTP_FAILED',
  process: 'PREVIEW_WEB_PROCESS_GONE',
};

/** Shows a document in a web page of its own, where it can be searched and zoomed. */
export function LocalDocumentWebView({ uri, kind, name, ...props }: Props) {
  const { zoomPercent, documentPlace, searchQuery, searchMove } = props;
  const { onSearchResult, onError, onReady } = props;
  const session = usePreviewSession();
  const page = useRef<PageWebViewHandle>(null);
  const attempt = useRef<ReturnType<typeof createDocumentAttempt>>(null);
  const lasting = useLasting({ onSearchResult, onError, onReady: () => onReady?.() });
  const [pageUri, setPageUri] = useState<string>();
  const [progress, setProgress] = useState<'loading' | 'content' | 'ready' | 'failed'>('loading');

  useEffect(() => {
    if (!session) return;
    let isWhole = false;
    const created = createDocumentAttempt({
      session,
      passwordName: kind === 'pdf' ? name : undefined,
      screen: {
        show: setPageUri,
        run: (script) => page.current?.run(script),
        stop: () => page.current?.stop(),
        contentShown: () => setProgress((now) => (now === 'loading' ? 'content' : now)),
        ready() {
          isWhole = true;
          setProgress('ready');
          lasting.onReady();
        },
        searched: lasting.onSearchResult,
        scrolled(place) {
          // A place is a fraction of the whole document. It would be another one in the first rows
          // of a large worksheet, which are shown before the rest is built.
          if (documentPlace && isWhole) documentPlace.current = place;
        },
        failed(code) {
          setProgress('failed');
          lasting.onError(code);
        },
      },
    });
    attempt.current = created;
    setPageUri(undefined);
    setProgress('loading');
    void created.start(() => documentPage(uri, kind));
    return () => {
      attempt.current = null;
      void created.dispose();
    };
  }, [session, uri, kind, name, documentPlace, lasting]);

  const isReady = progress === 'ready';
  const isShown = isReady || progress === 'content';
  useEffect(() => {
    if (isShown) page.current?.run(zoomCommand(zoomPercent));
  }, [isShown, zoomPercent]);
  useEffect(() => {
    if (isReady) page.current?.run(findCommand(searchQuery));
  }, [isReady, searchQuery]);
  const { sequence, delta } = searchMove;
  useEffect(() => {
    if (isReady && sequence > 0) page.current?.run(moveCommand(delta));
  }, [isReady, sequence, delta]);
  // Returns to the last reading position. This has to run after the search, which scrolls to a hit.
  useEffect(() => {
    if (isReady && documentPlace?.current) page.current?.run(goToCommand(documentPlace.current));
  }, [isReady, documentPlace]);

  return (
    <View style={styles.area}>
      {pageUri && progress !== 'failed' && (
        <PageWebView
          key={pageUri}
          ref={page}
          page={{ uri: pageUri }}
          aria-label={name}
          onMessage={(text) => attempt.current?.receive(text)}
          onFailure={(failure) => attempt.current?.fail(FAILURES[failure])}
          style={styles.area}
        />
      )}
      {progress === 'loading' && (
        <View style={styles.cover}>
          <Spinner />
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  area: { backgroundColor: C.bgPage, flex: 1 },
  cover: {
    ...StyleSheet.absoluteFill,
    alignItems: 'center',
    backgroundColor: C.bgPage,
    justifyContent: 'center',
  },
});
