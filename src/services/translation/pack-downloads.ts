import { messageOf } from '@/lib/errors';
import { limitTime } from '@/lib/limit-time';
import type { OnDeviceTranslator } from '@/platform/on-device-translation';
import type { LanguageCode } from './language-names';
import type { ModelCode } from './offline-languages';
import { modelsToDownload } from './pack-rules';

/**
 * How long to wait for one translation model. Its download isn't cancelled then, and may still
 * succeed.
 */
const PACK_DOWNLOAD_TIMEOUT_MS = 300_000;

export type OfflinePackAccess = Pick<
  OnDeviceTranslator,
  'downloadedLanguages' | 'downloadLanguage'
>;

interface PackDownloadEvents {
  /** `models` is the number of models to download. */
  started(models: number): void;
  /** `present` lists all models that are on the device now. */
  downloaded(present: ModelCode[]): void;
  failed(): void;
}

/**
 * Downloads the models that the device lacks for translating from one language into another.
 * Never fails.
 *
 *     nothing is missing ─────────────────────────────────→ downloaded
 *     started → one model after the other ────────────────→ downloaded
 *                  └ one fails → all are there after all ─→ downloaded
 *                              └ something is missing ────→ failed
 */
export async function downloadPackPair(
  access: OfflinePackAccess,
  source: LanguageCode,
  target: LanguageCode,
  present: readonly ModelCode[],
  events: PackDownloadEvents,
): Promise<void> {
  const needed = modelsToDownload(source, target, present);
  // All models are here already, perhaps from a download that finished after its time limit.
  if (needed.length === 0) return events.downloaded([...present]);
  events.started(needed.length);
  try {
    for (const model of needed) {
      await limitTime(access.downloadLanguage(model), PACK_DOWNLOAD_TIMEOUT_MS, tooLate);
    }
  } catch (error) {
    const found = await access.downloadedLanguages().catch((): ModelCode[] => []);
    if (needed.every((model) => found.includes(model))) {
      console.warn(`[translate-packs] 下载 Task 未按时 settle,但复查发现已下好 src=${source}`);
      return events.downloaded(found);
    }
    const models = needed.join(',');
    console.warn(`[translate-packs] 下载失败 src=${source} need=${models}:`, messageOf(error));
    return events.failed();
  }
  events.downloaded(await access.downloadedLanguages().catch(() => [...present, ...needed]));
}

const tooLate = () => new Error(`下载超时(${PACK_DOWNLOAD_TIMEOUT_MS / 1000}s)`);
