import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Script } from 'node:vm';
import { nodeFolder } from '@/platform/storage/node-folder';
import { EXPO, QUIET } from '../../scripts/build-web-app.ts';

/**
 * Bundles the app as for Android, but as JavaScript that Node can run, and not as bytecode for
 * phones.
 */
export function buildBundle(): Script {
  const folder = nodeFolder('android-bundle');
  const options = ['--platform', 'android', '--no-bytecode', '--no-minify', '--output-dir', folder];
  execFileSync(process.execPath, [EXPO, 'export', ...options], {
    env: { ...process.env, ...QUIET },
  });
  const { fileMetadata } = JSON.parse(readFileSync(join(folder, 'metadata.json'), 'utf8'));
  const filename = join(folder, fileMetadata.android.bundle);
  return new Script(readFileSync(filename, 'utf8'), { filename });
}
