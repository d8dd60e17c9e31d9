import { Uint8ArrayReader, ZipReader } from '@zip.js/zip.js';
import { zipSync } from 'fflate';
import { zipFolderItems } from '@/components/file-preview/zip/zip-preview-rules';
import { fileSystem } from '@/platform/storage/file-system';
import { loadZipModule } from '@/platform/storage/zip';
import { compare } from './measure.ts';

const FILES = 10_000;
const FOLDER = 'photos/2026/';
const ARCHIVE = `${fileSystem.cacheFolder}archive.zip`;

const names = Array.from({ length: FILES }, (_, at) => `${FOLDER}照片 ${at}.jpg`);
const bytes = zipSync(Object.fromEntries(names.map((name) => [name, new Uint8Array(1)])));
fileSystem.write(ARCHIVE, bytes);
const zip = await loadZipModule();

await compare(`the list of an archive of ${FILES} files, against reading its directory`, {
  work: async () => zipFolderItems(await zip.listContents(ARCHIVE), FOLDER),
  yardstick: () => new ZipReader(new Uint8ArrayReader(bytes)).getEntries(),
  atMost: 2,
  rounds: 10,
});
