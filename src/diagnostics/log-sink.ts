import { appInfo } from '@/platform/app-info';
import { appState } from '@/platform/app-state';
import {
  type LogBundle,
  type LogBundleRequest,
  type LogChannel,
  nativeLog,
} from '@/platform/storage/native-log';
import { uploadLogFile } from './native-log-sink';

export type { LogBundle } from '@/platform/storage/native-log';

export interface LogSink {
  /** The folder of the log files, which `logStatus` reports. */
  readonly opened: unknown;
  write(channel: LogChannel, text: string): void;
  /** Returns the path of the exported file. */
  exportBundle(status: object): Promise<string>;
  clear(): void;
}

export interface LogUploadPort {
  build(request: LogBundleRequest): Promise<LogBundle | null>;
  upload(
    url: string,
    path: string,
    headers: Record<string, string>,
  ): Promise<{ status: number; body: string }>;
  discard(path: string): Promise<void>;
}

export function openLogSink(profile: 'test' | 'prod'): LogSink | null {
  if (!nativeLog) return null;
  const log = nativeLog;
  return {
    opened: log.open(profile),
    write: (channel, text) => log.write(channel, text),
    exportBundle: (status) => log.exportBundle(status),
    clear: () => log.clear(),
  };
}

export function openLogUploadPort(profile: 'test' | 'prod'): LogUploadPort | null {
  if (!nativeLog) return null;
  // The upload opens the log itself: this run may not have written to it yet, but the last one may
  // have left lines to send.
  nativeLog.open(profile);
  const { buildUploadBundle: build, discardUploadBundle: discard } = nativeLog;
  return { build, upload: uploadLogFile, discard };
}

export const logProcInfo = () => ({
  platform: appInfo.platform,
  build: appInfo.build ?? undefined,
  version: appInfo.version ?? undefined,
});

export function onAppBackground(listener: () => void): void {
  appState.subscribe((state) => {
    if (state !== 'active') listener();
  });
}
