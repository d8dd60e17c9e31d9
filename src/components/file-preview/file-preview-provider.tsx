import {
  createContext,
  lazy,
  type ReactNode,
  Suspense,
  useContext,
  useEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { CoveredPages } from '@/components/ui/page-modal';
import type { FileReference } from '@/services/media/cache-keys';
import { currentIdentityGeneration, subscribeCurrentIdentity } from '@/state/accounts';

export interface FilePreviewRequest {
  /**
   * Identifies the upload. A forwarded copy has the same key, but a file that is sent again has a
   * new one.
   */
  sourceKey: string;
  source: FileReference;
  name: string;
  mime: string;
  /** Size in bytes. */
  size: number;
  /** Address of the original file, if it was sent from this device. */
  localUri?: string;
}

/** An open preview. It closes when the user changes the page or the identity. */
interface OpenRequest extends FilePreviewRequest {
  id: number;
  generation: number;
  scopeKey: string;
}

type OpenFile = (request: FilePreviewRequest) => void;

const OpenFileContext = createContext<OpenFile>(() => {
  throw new Error('FilePreviewProvider is required to open a file');
});

export const useOpenFilePreview = (): OpenFile => useContext(OpenFileContext);

// The code of the preview is loaded only when the first file is opened.
const ActiveFilePreview = lazy(async () => ({
  default: (await import('./active-file-preview')).ActiveFilePreview,
}));

interface Props {
  /** Identifies the current page. A preview closes when this key changes. */
  scopeKey: string;
  /** Whether a call covers the page. The preview is hidden meanwhile and returns after the call. */
  isCovered?: boolean;
  children: ReactNode;
}

/** Shows files from messages above all pages, one at a time. */
export function FilePreviewProvider({ scopeKey, isCovered = false, children }: Props) {
  const generation = useSyncExternalStore(subscribeCurrentIdentity, currentIdentityGeneration);
  const [request, setRequest] = useState<OpenRequest>();
  const lastId = useRef(0);
  const isCurrent =
    request?.generation === generation && (isCovered || request.scopeKey === scopeKey);

  const close = (id: number) => setRequest((held) => (held?.id === id ? undefined : held));

  useEffect(() => {
    if (!isCurrent) setRequest(undefined);
  }, [isCurrent]);

  function open(input: FilePreviewRequest): void {
    lastId.current += 1;
    const next = {
      ...input,
      scopeKey,
      id: lastId.current,
      generation: currentIdentityGeneration(),
    };
    setRequest((held) => held ?? next);
  }

  return (
    <OpenFileContext value={open}>
      {children}
      {request && isCurrent && (
        <CoveredPages value={isCovered}>
          <Suspense>
            <ActiveFilePreview
              key={request.id}
              request={request}
              onClose={() => close(request.id)}
            />
          </Suspense>
        </CoveredPages>
      )}
    </OpenFileContext>
  );
}
