import { fileSystem } from '@/platform/storage/file-system';
import { keyValue } from '@/platform/storage/key-value.node';
import { createNodeTexts } from '@/platform/storage/node-texts';

/** The names of everything that this phone keeps. */
export async function keptNames(): Promise<Record<'files' | 'settings' | 'secrets', string[]>> {
  const { cacheFolder, documentFolder } = fileSystem;
  return {
    files: [cacheFolder, documentFolder].flatMap(filesIn),
    settings: await keyValue.keys(),
    secrets: await createNodeTexts('secure-store').keys(),
  };
}

function filesIn(folder: string): string[] {
  return fileSystem.list(folder).flatMap((name) => {
    const uri = folder + encodeURIComponent(name);
    return fileSystem.info(uri)?.isDirectory ? filesIn(`${uri}/`) : [uri];
  });
}
