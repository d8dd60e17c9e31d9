import { APP_LOCALE_CODES } from '@/i18n/locales';
import type { LanguageCode } from './language-names';
import { type ModelCode, mlkitModelCode } from './offline-languages';

/** Of a language that isn't on the device yet. */
export const PACK_SIZE_LABEL = '约 43 MB';
/** So long a row that was seen to be complete still shows 100 %. */
export const DONE_HOLD_MS = 600;

const MODEL_SIZE_MB = 30;
const ASSUMED_RATE_MB_PER_S = 1;
/** More is only shown once the models are there. */
const FAKE_PROGRESS_CAP = 90;

/** What became of the download of a row. */
export type PackDownload =
  | {
      startedAt: number;
      models: number;
      /** Into which the language is to be translated. */
      tgt: LanguageCode;
      /** Its models have been seen on the device. */
      done?: true;
    }
  | { error: true };

/** By the language of the row. */
export type PackDownloads = ReadonlyMap<LanguageCode, PackDownload>;

export interface PackRow {
  src: LanguageCode;
  state: 'failed' | 'downloading' | 'ready' | 'absent';
}

/** An estimate, as the system tells nothing before the end: it comes ever more slowly to its cap. */
export function fakeProgressPercent(elapsedMs: number, models: number): number {
  if (elapsedMs <= 0) return 0;
  const usualMs = (Math.max(1, models) * MODEL_SIZE_MB * 1000) / ASSUMED_RATE_MB_PER_S;
  return Math.round(FAKE_PROGRESS_CAP * (1 - Math.exp((-2.3 * elapsedMs) / usualMs)));
}

/** The languages that can be translated into the target, those that are ready first. */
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

/** What the device still lacks to translate from one into the other. */
export const modelsToDownload = (
  source: LanguageCode,
  target: LanguageCode,
  present: readonly ModelCode[],
): ModelCode[] =>
  [...new Set([target, source].map(mlkitModelCode))].filter((model) => !present.includes(model));

/** The system may tell of a finished download much later than its models are there. */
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
