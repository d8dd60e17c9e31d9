import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Script } from 'node:vm';
import { nodeFolder } from '@/platform/storage/node-folder';
import { EXPO, QUIET } from '../../scripts/build-web-app.ts';

export type System = 'android' | 'ios';

/**
 * Bundles the app as for Android and iPhones, but as JavaScript that Node can run, and not as
 * bytecode for phones.
 */
export function buildBundles(): Record<System, Script> {
  const folder = nodeFolder('phone-bundles');
  const platforms = ['--platform', 'android', '--platform', 'ios'];
  const options = [...platforms, '--no-bytecode', '--no-minify', '--output-dir', folder];
  execFileSync(process.execPath, [EXPO, 'export', ...options], {
    env: { ...process.env, ...QUIET },
  });
  const { fileMetadata } = JSON.parse(readFileSync(join(folder, 'metadata.json'), 'utf8'));
  const load = (system: System) => {
    const filename = join(folder, fileMetadata[system].bundle);
    return new Script(readFileSync(filename, 'utf8'), { filename });
  };
  return { android: load('android'), ios: load('ios') };
}
