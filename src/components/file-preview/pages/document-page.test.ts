import { expect, test } from 'vitest';
import { fileSystem } from '@/platform/storage/file-system';
import { documentPage } from './document-page';

test('a page contains the whole document, also a large one', async () => {
  const document = Buffer.alloc(4_000_000, 'Tea? ');
  const uri = `${fileSystem.cacheFolder}tea.txt`;
  fileSystem.write(uri, document);
  const pieces: string[] = [];
  for await (const piece of documentPage(uri, 'text')) pieces.push(piece);
  const [, content = ''] = /id="document">([^<]*)<\/script>\n<script/.exec(pieces.join('')) ?? [];
  expect(content === document.toString('base64')).toBe(true);
});
