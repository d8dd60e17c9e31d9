import { logFailure, messageOf } from '@/lib/errors';
import { createSnapshot } from '@/lib/snapshot';
import { type AppVersionInfo, compareVersion, type UpdateInfo } from './app-version';

const PROMPTED_KEY = 'update.promptedBuild.v1';
const CACHE_MS = 300_000;

export interface UpdateStorePorts {
  /** Empty on platforms that need no updates. */
  currentPlatform(): string;
  nativeBuildVersion(): string | number | null;
  openUpgradeUrl(url: string): Promise<void>;
  requestNotificationPermissionBestEffort(): Promise<void>;
  fetchAppVersion(platform: string): Promise<AppVersionInfo>;
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  serverTimeNow(): number;
}

/** Checks whether there is a newer version of the app. */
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

  /**
   * Asks the server for the newest version. Without `force`, a recent answer is reused. Returns
   * null in browsers, which need no updates, and if the check fails: `info` then keeps the earlier
   * answer.
   */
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

  /** The update dialog only opens by itself once for each new build. */
  async function shouldAutoPrompt(): Promise<boolean> {
    const found = info.get();
    if (!found?.hasUpdate) return false;
    const prompted = await ports.kvGet(PROMPTED_KEY).catch(() => null);
    return prompted !== found.build;
  }

  /**
   * Remembers that the update dialog has opened by itself for this build. If that can't be stored,
   * it will open once more.
   */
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

    /** Returns whether the update dialog should open at the start of the app. */
    async runColdStartCheck(): Promise<boolean> {
      await ports.requestNotificationPermissionBestEffort();
      await checkForUpdate();
      if (!(await shouldAutoPrompt())) return false;
      await markAutoPrompted();
      return true;
    },

    /** Opens the web page or app store that offers the new version. Returns whether that worked. */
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
