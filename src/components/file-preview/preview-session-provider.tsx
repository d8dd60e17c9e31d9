import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react';
import { useLasting } from '@/lib/use-lasting';
import { subscribeCurrentIdentity } from '@/state/accounts';
import { createFilePreviewSession, type FilePreviewSession } from './preview-session';

const SessionContext = createContext<FilePreviewSession | null>(null);

/** The session of the surrounding preview, or `null` outside a preview. */
export const usePreviewSession = (): FilePreviewSession | null => useContext(SessionContext);

interface Props {
  sourceKey: string;
  /** Called when the preview has ended because the current identity has changed. */
  onInvalidated(): void;
  children: ReactNode;
}

/**
 * Creates the session of an open preview. When the preview closes, the session frees everything
 * that the viewers own.
 */
export function PreviewSessionProvider({ sourceKey, onInvalidated, children }: Props) {
  const lasting = useLasting({ onInvalidated });
  const [session, setSession] = useState<FilePreviewSession | null>(null);

  useLayoutEffect(() => {
    const created = createFilePreviewSession(sourceKey);
    setSession(created);
    const unsubscribe = subscribeCurrentIdentity(() => {
      if (created.isActive() || created.getSnapshot().phase === 'closed') return;
      created.invalidate();
      lasting.onInvalidated();
      void created.dispose();
    });
    return () => {
      unsubscribe();
      void created.dispose();
    };
  }, [sourceKey, lasting]);

  return session && <SessionContext value={session}>{children}</SessionContext>;
}
