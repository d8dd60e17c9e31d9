import { useEffect, useRef, useState } from 'react';
import { StyleSheet } from 'react-native';
import { usePreviewSession } from '@/components/file-preview/preview-session-provider';
import type { ViewerProps } from '@/components/file-preview/viewer-props';
import { CentredSpinner } from '@/components/ui/spinner';
import { useLasting } from '@/lib/use-lasting';
import { PdfView } from '@/platform/views/pdf-view';
import { createPdfPreview, type PdfRenderAttempt } from './pdf-preview';

/** Shows a PDF with a native viewer, which is faster than the web viewer but has no search. */
export function NativePdfPreview({ uri, name, onError }: ViewerProps) {
  const session = usePreviewSession();
  const preview = useRef<ReturnType<typeof createPdfPreview>>(null);
  const lasting = useLasting({ onError });
  const [attempt, setAttempt] = useState<PdfRenderAttempt>();

  useEffect(() => {
    if (!session) {
      lasting.onError('ERR_PDF_SESSION');
      return;
    }
    const created = createPdfPreview({
      session,
      name,
      screen: {
        render: setAttempt,
        // Removes the PDF from the screen, but not while the sheet slides out, because the sheet
        // would then be empty.
        stop: () => session.getSnapshot().phase !== 'closing' && setAttempt(undefined),
        failed: lasting.onError,
      },
    });
    preview.current = created;
    created.start();
    return () => {
      preview.current = null;
      void created.dispose();
    };
  }, [session, uri, name, lasting]);

  if (!attempt) return <CentredSpinner />;
  const { id, password } = attempt;
  return (
    <PdfView
      key={`${id} ${uri}`}
      uri={uri}
      password={password}
      onLoad={() => preview.current?.loaded(id)}
      onFailure={(failure) => preview.current?.failed(id, failure)}
      style={styles.area}
    />
  );
}

const styles = StyleSheet.create({ area: { flex: 1 } });
