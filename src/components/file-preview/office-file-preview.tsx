import { useEffect, useRef, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { CentredSpinner } from '@/components/ui/spinner';
import { useLasting } from '@/lib/use-lasting';
import { PageWebView, type PageWebViewHandle } from '@/platform/views/web-view';
import { LocalDocumentWebView } from './local-document-web-view';
import type { OfficeKind } from './office-format';
import { createOfficePreviewJob, type OfficePreviewJob } from './office-preview-job';
import { usePreviewSession } from './preview-session-provider';
import { warnPreview } from './preview-warning';
import type { SearchableViewerProps } from './viewer-props';

/** Shows an Office document. If it has a password, a hidden page unlocks it first. */
export function OfficeFilePreview({
  uri,
  name,
  kind,
  ...props
}: SearchableViewerProps & { kind: OfficeKind }) {
  const session = usePreviewSession();
  const job = useRef<OfficePreviewJob>(null);
  const engine = useRef<PageWebViewHandle>(null);
  const lasting = useLasting({ onError: props.onError });
  const [enginePage, setEnginePage] = useState<string>();
  const [documentUri, setDocumentUri] = useState<string>();

  useEffect(() => {
    if (!session) {
      lasting.onError('ERR_OFFICE_SESSION');
      return;
    }
    setDocumentUri(undefined);
    const created = createOfficePreviewJob({
      ...{ session, uri, kind },
      port: {
        mount: setEnginePage,
        send(command) {
          if (!engine.current) throw new Error('ERR_OFFICE_WEBVIEW');
          engine.current.run(`officeCommand(${JSON.stringify(command)})`);
        },
        stop() {
          try {
            engine.current?.run('globalThis.officeDispose?.()');
            engine.current?.stop();
          } catch (error) {
            warnPreview('Office engine release failed', 'OFFICE_ENGINE_RELEASE')(error);
          }
          setEnginePage(undefined);
        },
        prepared: setDocumentUri,
        failed: lasting.onError,
      },
    });
    job.current = created;
    void created.start(name);
    return () => {
      job.current = null;
      void created.dispose();
    };
  }, [session, uri, kind, name, lasting]);

  return (
    <View style={styles.area}>
      {documentUri ? (
        <LocalDocumentWebView
          {...props}
          key={documentUri}
          name={name}
          uri={documentUri}
          kind={kind}
        />
      ) : (
        <CentredSpinner />
      )}
      {enginePage && (
        <View aria-hidden pointerEvents="none" style={styles.hidden}>
          <PageWebView
            key={enginePage}
            ref={engine}
            page={{ uri: enginePage }}
            onMessage={(text) => job.current?.receive(text)}
            onFailure={() => job.current?.failed()}
          />
        </View>
      )}
    </View>
  );
}

const styles = StyleSheet.create({
  area: { flex: 1 },
  hidden: { height: 1, opacity: 0, overflow: 'hidden', position: 'absolute', width: 1 },
});
