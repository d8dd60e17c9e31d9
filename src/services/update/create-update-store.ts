import { logFailure, messageOf } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { type AppVersionInfo, compareVersion, type UpdateInfo } from './app-version';

const PROMPTED_KEY = 'update.promptedBuild.v1';
const CACHE_MS = 300_000;

export interface UpdateStorePorts {
  /** Empty: there is nothing to look for. */
  currentPlatform(): string;
  nativeBuildVersion(): string | number | null;
  openUpgradeUrl(url: string): Promise<void>;
  requestNotificationPermissionBestEffort(): Promise<void>;
  fetchAppVersion(platform: string): Promise<AppVersionInfo>;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  serverTimeNow(): number;
}

/** Knows whether there is a newer version of the app. */
export function createUpdateStore(ports: UpdateStorePorts) {
  const info = createSnapshot<UpdateInfo | null>(null);
  let checkedAt = 0;
  let cacheMs = CACHE_MS;
  let running: Promise<UpdateInfo | null> | null = null;

  async function check(): Promise<UpdateInfo | null> {
    const platform = ports.currentPlatform();
    if (!platform) return null;
    const manifest = await ports.fetchAppVersion(platform);
    const next = compareVersion(manifest, ports.nativeBuildVersion());
    if (!next) return null;
    checkedAt = ports.serverTimeNow();
    cacheMs = manifest.ttl && manifest.ttl > 0 ? manifest.ttl * 1000 : CACHE_MS;
    info.set(next);
    return next;
  }

  /** Null when nobody can tell now. What was found before stays. */
  async function checkForUpdate({ force = false } = {}): Promise<UpdateInfo | null> {
    const known = info.get();
    if (!force && known && ports.serverTimeNow() - checkedAt < cacheMs) return known;
    running ??= check()
      .catch((error) => {
        const code = (error as { code?: string } | null)?.code ?? '';
        console.warn('[update] 版本检查失败,本次不提示:', code, messageOf(error));
        return null;
      })
      .finally(() => {
        running = null;
      });
    return running;
  }

  /** The question comes by itself only once for each build. */
  async function shouldAutoPrompt(): Promise<boolean> {
    const found = info.get();
    if (!found?.hasUpdate) return false;
    const prompted = await ports.kvGet(PROMPTED_KEY).catch(() => null);
    return prompted !== found.build;
  }

  /** Where it can't be written, the question comes once more. */
  async function markAutoPrompted(): Promise<void> {
    const found = info.get();
    if (found) await ports.kvSet(PROMPTED_KEY, found.build).catch(() => {});
  }

  return {
    subscribe: info.subscribe,
    getUpdateInfo: info.get,
    hasUpdate: (): boolean => info.get()?.hasUpdate === true,
    checkForUpdate,
    shouldAutoPrompt,
    markAutoPrompted,

    /** Whether to ask now, at the start of the app. */
    async runColdStartCheck(): Promise<boolean> {
      await ports.requestNotificationPermissionBestEffort();
      await checkForUpdate();
      if (!(await shouldAutoPrompt())) return false;
      await markAutoPrompted();
      return true;
    },

    /** Whether the way to the newer version is open. */
    async triggerUpgrade(): Promise<boolean> {
      const url = info.get()?.url;
      if (!url) return false;
      try {
        await ports.openUpgradeUrl(url);
        return true;
      } catch (error) {
        logFailure('[update] 打开升级地址失败:', { url })(error);
        return false;
      }
    },
  };
}
