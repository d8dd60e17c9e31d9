import { execFile } from 'node:child_process';
import { readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';

export const ROOT = fileURLToPath(new URL('..', import.meta.url));
export const EXPO = join(ROOT, 'node_modules/expo/bin/cli');
/** Keeps the bundler from looking for newer versions and from sending usage data. */
export const QUIET = { EXPO_OFFLINE: '1', EXPO_NO_TELEMETRY: '1' };

/** Not `dist`, because that is for a deployment, and this build lacks its settings. */
const FOLDER = join(ROOT, '.localnet/app');
const SOURCES = [
  'src',
  'public',
  'plugins',
  'app.json',
  'babel.config.cjs',
  'metro.config.cjs',
  'tsconfig.json',
  'package.json',
  'node_modules/.package-lock.json',
];

/** Each build writes this file last, dated with the time at which the build began. */
const MARK = join(FOLDER, '.built');

/** Builds the web app, unless nothing has changed since the last build. Returns its folder. */
export async function buildWebApp(): Promise<string> {
  const newest = Math.max(...SOURCES.map((source) => changedAt(join(ROOT, source))));
  if (newest < changedAt(MARK)) return FOLDER;

  console.log('Building the app, which takes a minute, or a few on a small machine …');
  const begun = new Date();
  rmSync(MARK, { force: true });
  const command = [EXPO, 'export', '--platform', 'web', '--output-dir', FOLDER];
  await promisify(execFile)(process.execPath, command, {
    cwd: ROOT,
    env: { ...process.env, ...QUIET },
    maxBuffer: Infinity,
  }).catch(({ stdout, stderr }) => {
    throw new Error(`The app could not be built.\n${stdout}${stderr}`);
  });
  writeFileSync(MARK, '');
  utimesSync(MARK, begun, begun);
  return FOLDER;
}

/** The newest change below a path. Folders count too: their date changes with each deletion. */
function changedAt(path: string): number {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isDirectory()) return found?.mtimeMs ?? 0;
  return Math.max(found.mtimeMs, ...readdirSync(path).map((name) => changedAt(join(path, name))));
}
