import { useEffect, useState } from 'react';
import { serverTimeNow } from '@/core/server-clock';
import type { LanguageCode } from '@/services/translation/language-names';
import { downloadPackPair } from '@/services/translation/pack-downloads';
import {
  completeObservedPacks,
  DONE_HOLD_MS,
  fakeProgressPercent,
  type PackDownload,
  type PackDownloads,
  packRowsFrom,
} from '@/services/translation/pack-rules';
import { useOfflineModels } from './use-offline-models';

const CLOCK_MS = 400;
const POLL_MS = 2000;

/**
 * The languages that can be translated offline into the target language, now or after a download,
 * and their downloads.
 */
export function usePackDownloads(target: LanguageCode) {
  const { access, present, setPresent } = useOfflineModels();
  const [downloads, setDownloads] = useState<PackDownloads>(new Map());
  const [now, setNow] = useState(serverTimeNow);
  const isBusy = [...downloads.values()].some((download) => !('error' in download));
  const hasDone = [...downloads.values()].some(isDone);

  useEffect(() => {
    if (!isBusy) return;
    const clock = setInterval(() => setNow(serverTimeNow()), CLOCK_MS);
    return () => clearInterval(clock);
  }, [isBusy]);

  useEffect(() => {
    if (!isBusy || !access) return;
    const poll = setInterval(async () => {
      const found = await access.downloadedLanguages().catch(() => null);
      if (!found) return;
      setPresent(found);
      setDownloads((current) => completeObservedPacks(current, found));
    }, POLL_MS);
    return () => clearInterval(poll);
  }, [isBusy, access, setPresent]);

  useEffect(() => {
    if (!hasDone) return;
    const timer = setTimeout(
      () =>
        setDownloads(
          (current) => new Map([...current].filter(([, download]) => !isDone(download))),
        ),
      DONE_HOLD_MS,
    );
    return () => clearTimeout(timer);
  }, [hasDone]);

  const note = (src: LanguageCode, download?: PackDownload) =>
    setDownloads((current) => {
      const next = new Map(current);
      if (download) next.set(src, download);
      else next.delete(src);
      return next;
    });

  function percentOf(src: LanguageCode): number | undefined {
    const download = downloads.get(src);
    if (!download || 'error' in download) return undefined;
    return download.done ? 100 : fakeProgressPercent(now - download.startedAt, download.models);
  }

  return {
    /** Whether the device can translate offline. False until that is known. */
    isAvailable: access !== null,

    rows: packRowsFrom(target, present, downloads).map((row) => ({
      ...row,
      percent: percentOf(row.src),
    })),

    /** Starts a download. Returns false if the device has no translator. */
    download(src: LanguageCode, tgt = target): boolean {
      if (!access) return false;
      void downloadPackPair(access, src, tgt, present, {
        started: (models) => note(src, { startedAt: serverTimeNow(), models, tgt }),
        downloaded(found) {
          setPresent(found);
          note(src);
        },
        failed: () => note(src, { error: true }),
      });
      return true;
    },
  };
}

const isDone = (download: PackDownload): boolean => 'done' in download;
