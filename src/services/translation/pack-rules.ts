import { APP_LOCALE_CODES } from '@/i18n/locales';
import type { LanguageCode } from './language-names';
import { type ModelCode, mlkitModelCode } from './offline-languages';

/** The download size that the list shows for a language that isn't on the device yet. */
export const PACK_SIZE_LABEL = '约 43 MB';
/**
 * How long the list shows 100 % for a language whose models are on the device before the system
 * reports the end of their download.
 */
export const DONE_HOLD_MS = 600;

const MODEL_SIZE_MB = 30;
const ASSUMED_RATE_MB_PER_S = 1;
/** The highest estimated progress. 100 % only shows when the models are on the device. */
const FAKE_PROGRESS_CAP = 90;

/** The download of a language's translation models: running or failed. */
export type PackDownload =
  | {
      startedAt: number;
      models: number;
      /** The language into which texts will be translated with these models. */
      tgt: LanguageCode;
      /** Set once all models of this download are on the device. */
      done?: true;
    }
  | { error: true };

/** The downloads, by the language from which their models translate. */
export type PackDownloads = ReadonlyMap<LanguageCode, PackDownload>;

export interface PackRow {
  src: LanguageCode;
  state: 'failed' | 'downloading' | 'ready' | 'absent';
}

/**
 * Estimates the progress of downloading language models, because the system reports none before the
 * end. The estimate slows down as it gets closer to its limit.
 */
export function fakeProgressPercent(elapsedMs: number, models: number): number {
  if (elapsedMs <= 0) return 0;
  const usualMs = (Math.max(1, models) * MODEL_SIZE_MB * 1000) / ASSUMED_RATE_MB_PER_S;
  return Math.round(FAKE_PROGRESS_CAP * (1 - Math.exp((-2.3 * elapsedMs) / usualMs)));
}

/** Languages that can be translated into the target, those with models on the device first. */
export function packRowsFrom(
  target: LanguageCode,
  present: readonly ModelCode[],
  downloads: PackDownloads,
): PackRow[] {
  const stateOf = (src: LanguageCode): PackRow['state'] => {
    const download = downloads.get(src);
    if (download) return 'error' in download ? 'failed' : 'downloading';
    return modelsToDownload(src, target, present).length === 0 ? 'ready' : 'absent';
  };
  const rows = APP_LOCALE_CODES.filter((src) => mlkitModelCode(src) !== mlkitModelCode(target)).map(
    (src) => ({ src, state: stateOf(src) }),
  );
  const isReady = ({ state }: PackRow) => state === 'ready';
  return [...rows.filter(isReady), ...rows.filter((row) => !isReady(row))];
}

/** The models that the device lacks for translating from `source` into `target`. */
export const modelsToDownload = (
  source: LanguageCode,
  target: LanguageCode,
  present: readonly ModelCode[],
): ModelCode[] =>
  [...new Set([target, source].map(mlkitModelCode))].filter((model) => !present.includes(model));

/**
 * Marks downloads as finished if their models are on the device, because the system may report the
 * end much later.
 */
export function completeObservedPacks(
  downloads: PackDownloads,
  present: readonly ModelCode[],
): PackDownloads {
  const isSeen = ([src, download]: [LanguageCode, PackDownload]) =>
    'tgt' in download &&
    !download.done &&
    modelsToDownload(src, download.tgt, present).length === 0;
  const seen = [...downloads].filter(isSeen);
  if (seen.length === 0) return downloads;
  return new Map([
    ...downloads,
    ...seen.map(([src, download]) => [src, { ...download, done: true }] as [string, PackDownload]),
  ]);
}
