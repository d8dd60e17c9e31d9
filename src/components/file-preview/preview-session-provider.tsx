import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from 'react';
import { useLasting } from '@/lib/use-lasting';
import { subscribeCurrentIdentity } from '@/state/accounts';
import { createFilePreviewSession, type FilePreviewSession } from './preview-session';

const SessionContext = createContext<FilePreviewSession | null>(null);

/** `null` outside of an open preview. */
export const usePreviewSession = (): FilePreviewSession | null => useContext(SessionContext);

interface Props {
  sourceKey: string;
  /** The preview has ended because another identity is current now. */
  onInvalidated(): void;
  children: ReactNode;
}

/** Gives an open preview its session, and frees it with all that the viewers own. */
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
