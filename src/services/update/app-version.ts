import { receivedText } from '@/lib/received-values';
import { ServiceError } from '@/services/http/service-error';

/** Longer version names from the server are cut to this many characters. */
const MOST_NAME = 50;
const MOST_CHANGELOG = 5000;

/** The app's newest version, according to the server that also manages the usernames. */
export interface AppVersionInfo {
  build: number;
  version_name: string;
  /** The address from which the new version can be installed. */
  url: string;
  platform: string;
  changelog: string;
  /** For how many seconds the app may reuse this answer instead of asking the server again. */
  ttl?: number;
}

export interface UpdateInfo {
  hasUpdate: boolean;
  versionName: string;
  build: number;
  changelog: string;
  url: string;
}

export function parseAppVersion(json: unknown, platform: string): AppVersionInfo {
  if (!json || typeof json !== 'object') throw invalid('版本清单响应为空或非对象');
  const fields = json as Record<string, unknown>;
  const { build, version_name, url, changelog, ttl } = fields;
  if (typeof build !== 'number' || !Number.isFinite(build)) {
    throw invalid(`版本清单缺 build 或非数值：${build}`);
  }
  if (!isFilledText(version_name)) throw invalid('版本清单缺 version_name');
  if (!isFilledText(url)) throw invalid('版本清单缺 url');
  return {
    url,
    version_name: version_name.slice(0, MOST_NAME),
    build: Math.trunc(build),
    platform:
      fields.platform === 'ios' || fields.platform === 'android' ? fields.platform : platform,
    changelog: receivedText(changelog, MOST_CHANGELOG) ?? '',
    ttl: typeof ttl === 'number' && Number.isFinite(ttl) ? ttl : undefined,
  };
}

/** Compares the installed build with the newest one. Null if the installed build isn't known. */
export function compareVersion(
  { build, version_name, changelog, url }: AppVersionInfo,
  installed: string | number | null | undefined,
): UpdateInfo | null {
  const text = String(installed ?? '').trim();
  const own = text === '' ? Number.NaN : Math.trunc(Number(text));
  if (!Number.isFinite(own)) return null;
  return { hasUpdate: build > own, versionName: version_name, build, changelog, url };
}

const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== '';

const invalid = (message: string) => new ServiceError('ERR_SERVER', message);
