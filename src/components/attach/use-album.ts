import { useEffect, useState, useSyncExternalStore } from 'react';
import { useLockProofState } from '@/hooks/use-lock-proof-state';
import { useMediaLibraryAccess } from '@/hooks/use-media-library-access';
import { useT } from '@/i18n/i18n';
import { useLasting } from '@/lib/use-lasting';
import { getNativeAlbumOrder, mediaAlbumPlatform } from '@/platform/media/media-album-order';
import * as library from '@/platform/media/media-library';
import { createAlbumBrowser } from '@/services/chat/album/album-browser';
import type { AlbumListEntry } from '@/services/chat/album/album-order';
import { createAlbumSelection } from '@/services/chat/album/album-selection';
import { pruneAlbumCovers } from '@/services/media/access/video-access';
import type { AlbumItem } from '@/services/media/sending/media-outgoing-types';

/**
 * Old video covers are deleted only after the sheet has finished opening, so that its animation
 * stays smooth.
 */
const PRUNE_AFTER_MS = 1000;

interface Options {
  onNoPermission: () => void;
  onProblem: (text: string) => void;
  onSend: (items: AlbumItem[], caption: string) => void;
}

const pickedBefore = new Map<string, readonly library.MediaAsset[]>();

/** The phone's photo library, and what the user has picked from it. */
export function useAlbum({ onNoPermission, onProblem, onSend }: Options) {
  const t = useT();
  const onFailure = () => onProblem(t('操作失败，请重试'));
  const lasting = useLasting({ onFailure, onProblem, onSend });
  const [browser] = useState(() =>
    createAlbumBrowser({
      ...{ library, getNativeAlbumOrder, platform: mediaAlbumPlatform },
      onFailure: lasting.onFailure,
    }),
  );
  const [kept, keep] = useLockProofState(pickedBefore);
  const [selection] = useState(() =>
    createAlbumSelection({
      before: kept,
      fileOf: library.mediaFileUri,
      takeChosen: library.takeChosenMedia,
      onProblem: lasting.onProblem,
      onSend: lasting.onSend,
    }),
  );

  const picked = useSyncExternalStore(selection.picked.subscribe, selection.picked.get);
  useEffect(() => keep(picked), [keep, picked]);

  const { status, revision, isCurrent } = useMediaLibraryAccess('chat', {
    ...{ onDenied: onNoPermission, onError: onFailure },
  });
  const isGranted = status === 'all' || status === 'limited';
  const isKnown = isGranted || status === 'denied';
  const access = useLasting({ isCurrent });

  useEffect(() => {
    if (!isKnown) return;
    const isAllowed = () => access.isCurrent(revision);
    void selection.open(isGranted, isAllowed).then((holds) => {
      if (holds && isGranted) browser.open(isAllowed);
    });
  }, [browser, selection, access, isKnown, isGranted, revision]);

  useEffect(() => {
    if (!isGranted) return;
    const timer = setTimeout(pruneAlbumCovers, PRUNE_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isGranted]);

  return {
    ...useSyncExternalStore(browser.state.subscribe, browser.state.get),
    ...{ picked, isGranted, isDenied: status === 'denied' },
    ...{ loadMore: browser.loadMore, toggle: selection.toggle, send: selection.send },

    /** Switching to another album clears what was picked. */
    choose(album: AlbumListEntry): void {
      if (browser.choose(album)) selection.clear();
    },
  };
}
