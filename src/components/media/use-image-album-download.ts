import { useEffect, useRef, useState } from 'react';
import { logFailure } from '@/lib/errors';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import { ALBUM_DOWNLOAD_CONCURRENCY } from '@/services/chat/codecs/media-limits';
import {
  imageOnDevice,
  invalidateImage,
  resolveImageUri,
} from '@/services/media/access/image-access';
import { mapConcurrent } from '@/services/media/sending/map-concurrent';
import { identityContext } from '@/state/identity-context';
import { useIdentityGeneration } from './use-decrypted-media';

type Uris = (string | null)[];

interface Attempt {
  key: string;
  attempt: number;
}

interface Outcome {
  /** The address of each picture. Null if it isn't on this device yet. */
  uris: Uris;
  failed: boolean;
  progress?: number;
}

/**
 * Downloads all pictures of an album together after one press. Pictures that are on this device are
 * shown from the start, and a retry downloads only the missing ones.
 */
export function useImageAlbumDownload(refs: readonly FrameMediaRef[], enabled: boolean) {
  const generation = useIdentityGeneration();
  const album = JSON.stringify(refs.map(plainRef));
  const key = `${generation}:${enabled}:${album}`;

  // Pictures that are on this device are shown at once, before the missing ones are requested.
  const findOnDevice = (): Attempt & Outcome => ({
    ...{ key, attempt: 0, failed: false },
    uris: refs.map((ref) => (enabled ? imageOnDevice(ref) : null)),
  });
  const [known, setKnown] = useState(findOnDevice);
  if (known.key !== key) setKnown(findOnDevice());
  const [asked, setAsked] = useState<Attempt & { download: boolean }>();
  const { attempt, download } = asked?.key === key ? asked : { attempt: 0, download: false };
  const outcome = known.attempt === attempt ? known : undefined;

  const running = useRef<Attempt & { controller: AbortController }>(null);
  /** Broken copies that are being removed from the cache. */
  const removals = useRef(new Map<string, Promise<void>>());

  useEffect(() => {
    const wanted: FrameMediaRef[] = JSON.parse(album);
    if (!enabled || wanted.length === 0 || !identityContext.currentIdentity()) return;
    const controller = new AbortController();
    const { signal } = controller;
    const uris: Uris = wanted.map(() => null);
    const report = (rest: Partial<Outcome>) => {
      if (!signal.aborted) setKnown({ key, attempt, uris: [...uris], failed: false, ...rest });
    };
    const load = async () => {
      await settle(removals.current);
      await loadImages(wanted, uris, download, signal, (progress) => report({ progress }));
    };
    running.current = { key, attempt, controller };
    if (attempt === 0) return;
    load().then(
      () => report({}),
      (error) => {
        if (signal.aborted) return;
        logFailure('[image-album] load_failed', { count: wanted.length })(error);
        report({ failed: true });
      },
    );
    return () => controller.abort();
  }, [key, album, enabled, attempt, download]);

  const uris = outcome?.uris ?? refs.map(() => null);
  return {
    uris,
    ready: !!outcome && uris.length > 0 && uris.every((uri) => uri !== null),
    failed: outcome?.failed ?? false,
    progress: outcome ? outcome.progress : download ? 0 : undefined,
    retry: () => setAsked({ key, attempt: attempt + 1, download: true }),
    cancel: () => setAsked({ key, attempt: attempt + 1, download: false }),

    /** To be called if the view can't show the picture with this index. */
    onError(index: number): void {
      const ref = refs[index];
      const { current } = running;
      if (!ref || current?.key !== key || current.attempt !== attempt) return;
      const broken = JSON.stringify(plainRef(ref));
      if (removals.current.has(broken)) return;
      const removal = invalidateImage(ref);
      removal.catch(
        logFailure('[image-album] invalidate_failed', { sha: ref.sha256.slice(0, 12) }),
      );
      removals.current.set(broken, removal);
      current.controller.abort();
      const left = uris.map((uri, at) =>
        JSON.stringify(plainRef(refs[at] ?? ref)) === broken ? null : uri,
      );
      setKnown({ key, attempt, uris: left, failed: true });
    },
  };
}

const plainRef = ({ sha256, ck, nonce, size }: FrameMediaRef): FrameMediaRef => ({
  ...{ sha256, ck, nonce, size },
});

/**
 * Waits until broken copies are removed, because a retry would fail on them again. A failed removal
 * is tried once more.
 */
async function settle(removals: Map<string, Promise<void>>): Promise<void> {
  for (const [ref, removal] of removals) {
    await removal.catch(() => invalidateImage(JSON.parse(ref)));
    removals.delete(ref);
  }
}

/** Writes each result directly into `uris`, so that the other pictures remain if one fails. */
async function loadImages(
  refs: readonly FrameMediaRef[],
  uris: Uris,
  download: boolean,
  signal: AbortSignal,
  onProgress: (progress: number) => void,
): Promise<void> {
  await mapConcurrent(refs, ALBUM_DOWNLOAD_CONCURRENCY, async (ref, index) => {
    uris[index] = await resolveImageUri(ref, undefined, { download: false, signal });
  });
  if (!download || uris.every((uri) => uri !== null)) return;

  const fractions: number[] = uris.map((uri) => (uri === null ? 0 : 1));
  const total = refs.reduce((sum, { size }) => sum + size, 0);
  const tell = () => {
    const done = refs.reduce((sum, { size }, index) => sum + size * (fractions[index] ?? 0), 0);
    onProgress(Math.min(0.99, done / total));
  };
  tell();
  await mapConcurrent(refs, ALBUM_DOWNLOAD_CONCURRENCY, async (ref, index) => {
    if (uris[index]) return;
    uris[index] = await resolveImageUri(ref, undefined, {
      signal,
      onProgress(progress) {
        fractions[index] = progress;
        tell();
      },
    });
    fractions[index] = 1;
    tell();
  });
}
