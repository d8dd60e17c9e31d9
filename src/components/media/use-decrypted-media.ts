import { useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { hasCode, logFailure } from '@/lib/errors';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import {
  imageOnDevice,
  invalidateImage,
  resolveImageUri,
} from '@/services/media/access/image-access';
import { identityContext } from '@/state/identity-context';

// nothing yet ──load──> loading ──> ready ──the view can't show it──> failed
//     ^                  │    └──────────────────────────────────────> failed
//     └──────cancel──────┘                       retry: loading, without the broken copy

export interface DecryptedMediaState {
  /** Address of the decrypted picture. */
  uri: string | null;
  /** "forever" if the picture can't be drawn, so that another attempt won't help. */
  failed: boolean | 'forever';
  /** Progress of the download, from 0 to 0.99. */
  progress?: number;
  /** Downloads the picture, even if `autoDownload` is false. */
  retry: () => void;
  cancel: () => void;
  /** To be called if the view can't show the picture at `uri`. */
  onError: () => void;
}

interface Options {
  /** True by default. If false, a picture is shown only if it is already on this device. */
  autoDownload?: boolean;
  /**
   * Whether the picture is a preview. Previews load without being asked for, so fewer pixels are
   * allowed.
   */
  isSmall?: boolean;
  /** With each new number, the hook checks again whether the picture is on this device. */
  recheckKey?: number;
}

/** One attempt to load one picture. Results of earlier attempts are ignored. */
interface Attempt {
  key: string;
  attempt: number;
}

type Outcome = Pick<DecryptedMediaState, 'uri' | 'failed' | 'progress'>;

const NOTHING: Outcome = { uri: null, failed: false };

/**
 * Loads one picture from its reference in a message or, without one, from a file on this device.
 */
export function useDecryptedMedia(
  ref?: FrameMediaRef,
  localUri?: string,
  { autoDownload = true, isSmall = false, recheckKey = 0 }: Options = {},
): DecryptedMediaState {
  const generation = useIdentityGeneration();
  const { sha256 = '', ck = '', nonce = '', size = 0 } = ref ?? {};
  const key = JSON.stringify([generation, sha256, ck, nonce, size, localUri, autoDownload]);

  const [asked, setAsked] = useState<Attempt & { download: boolean }>();
  const [known, setKnown] = useState<Attempt & Outcome>();
  const { attempt, download } = asked?.key === key ? asked : { attempt: 0, download: autoDownload };

  // This search runs during rendering, because a picture on this device would otherwise flicker
  // when its row comes into view or when it is sent.
  const find = () => ({
    key,
    recheckKey,
    uri: imageOnDevice({ sha256, ck, nonce, size }, localUri),
  });
  const [found, setFound] = useState(find);
  if (found.key !== key || found.recheckKey !== recheckKey) setFound(find());
  const isHere = attempt === 0 && found.uri !== null;
  const here = isHere ? { ...NOTHING, uri: found.uri } : undefined;
  const told = known?.key === key && known.attempt === attempt ? known : undefined;
  const outcome = told?.uri || told?.failed ? told : (here ?? told);

  const running = useRef<Attempt>(null);
  const broken = useRef<{ key: string; removal: Promise<void> }>(null);

  useEffect(() => {
    if (!identityContext.currentIdentity() || !(sha256 || localUri)) return;
    const controller = new AbortController();
    const { signal } = controller;
    const report = (next: Partial<Outcome>) => {
      if (!signal.aborted) setKnown({ key, attempt, ...NOTHING, ...next });
    };
    const load = async () => {
      const isBroken = broken.current?.key === key;
      if (isBroken) await broken.current?.removal;
      if (signal.aborted) return;
      const uri = await resolveImageUri(
        sha256 ? { sha256, ck, nonce, size } : undefined,
        isBroken ? undefined : localUri,
        { download, isSmall, signal, onProgress: (progress) => report({ progress }) },
      );
      report({ uri });
    };
    running.current = { key, attempt };
    if (!isHere) {
      load().catch((error) => {
        if (signal.aborted) return;
        logFailure('[image] load_failed', { sha: sha256.slice(0, 12) })(error);
        report({ failed: hasCode(error, 'ERR_IMAGE_PIXELS') ? 'forever' : true });
      });
    }
    return () => {
      running.current = null;
      controller.abort();
    };
  }, [key, attempt, download, isHere, isSmall, sha256, ck, nonce, size, localUri]);

  return {
    uri: outcome?.uri ?? null,
    failed: outcome?.failed ?? false,
    progress: outcome ? outcome.progress : download && sha256 ? 0 : undefined,
    retry: () => setAsked({ key, attempt: attempt + 1, download: true }),
    cancel: () => setAsked({ key, attempt: attempt + 1, download: false }),
    onError() {
      const { current } = running;
      if (current?.key !== key || current.attempt !== attempt) return;
      const removal = sha256 ? invalidateImage({ sha256, ck, nonce, size }) : Promise.resolve();
      broken.current = { key, removal: removal.catch(logFailure('[image] invalidate_failed')) };
      setKnown({ key, attempt, uri: null, failed: true });
    },
  };
}

/** The picture of a link, or the preview of a picture or video. */
export const useSmallPicture = (ref?: FrameMediaRef): DecryptedMediaState =>
  useDecryptedMedia(ref, undefined, SMALL);

const SMALL = { isSmall: true };

/**
 * A number that changes whenever the current identity is set. A view compares it to find out
 * whether the identity has changed since it was opened.
 */
export const useIdentityGeneration = (): number =>
  useSyncExternalStore(
    identityContext.subscribeCurrentIdentity,
    identityContext.currentIdentityGeneration,
  );
