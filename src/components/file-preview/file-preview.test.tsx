import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js';
import { SafeAreaProvider } from 'react-native-safe-area-context';
import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppText } from '@/components/ui/app-text';
import { canonicalDid } from '@/lib/did';
import { film } from '@/platform/media/film-fixture';
import { fileSystem } from '@/platform/storage/file-system';
import { setCurrentIdentity } from '@/state/accounts';
import { PDF_PASSWORD, packedDocument, WORD } from './document-fixture';
import {
  FilePreviewProvider,
  type FilePreviewRequest,
  useOpenFilePreview,
} from './file-preview-provider';
// `FilePreviewProvider` loads this module when the first file is opened. On a busy machine, that
// takes almost as long as a test waits for one step.
import './active-file-preview';

const ANN = canonicalDid('a'.repeat(32));
const bytesOf = (text: string) => new TextEncoder().encode(text);

beforeEach(() => {
  setCurrentIdentity(ANN);
  vi.spyOn(console, 'warn').mockReturnValue();
});

/** Opens a file that the user has sent. It is still on the phone, unless `isHere` is false. */
async function open(name: string, bytes: Uint8Array, { isHere = true } = {}) {
  const localUri = `${fileSystem.documentFolder}${crypto.randomUUID()}`;
  if (isHere) fileSystem.write(localUri, bytes);
  const sha256 = crypto.randomUUID().replaceAll('-', '').padEnd(64, '0');
  const source = { sha256, ck: 'ck', nonce: 'nonce', size: bytes.length };
  const request = {
    ...{ source, name, localUri },
    sourceKey: sha256,
    mime: '',
    size: bytes.length,
  };
  const chat = (path: string) => (
    <SafeAreaProvider>
      <FilePreviewProvider scopeKey={path} isCovered={path === '/call'}>
        <Opener {...request} />
      </FilePreviewProvider>
    </SafeAreaProvider>
  );
  const screen = await render(chat('/chat'));
  await page.getByText(/^open$/).click();
  return { localUri, goTo: (path: string) => screen.rerender(chat(path)) };
}

const button = (label: string) => page.getByRole('button', { name: label, exact: true });

function Opener(request: FilePreviewRequest) {
  const openFile = useOpenFilePreview();
  return (
    <AppText raw onPress={() => openFile(request)}>
      open
    </AppText>
  );
}

/** Temporary files of previews: generated pages, unencrypted copies and unpacked files. */
const leftOver = () =>
  ['document', 'office', 'zip']
    .map((kind) => `${fileSystem.cacheFolder}${kind}-preview-v1/`)
    .flatMap((folder) => (fileSystem.info(folder) ? fileSystem.list(folder) : []));

async function ended(): Promise<void> {
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await expect.poll(leftOver).toEqual([]);
}

test('a word is found in a text, and Escape leads back step by step', async () => {
  await open('Notes.txt', bytesOf('one two\ntwo three'));
  await button('更多').click();
  await page.getByText('搜索').click();
  await userEvent.keyboard('two');
  await expect.element(page.getByText('第 1 / 2 个结果')).toBeVisible();
  await button('下一个').click();
  await expect.element(page.getByText('第 2 / 2 个结果')).toBeVisible();

  await userEvent.keyboard('{Escape}');
  await expect.element(page.getByText('Notes')).toBeVisible();
  await userEvent.keyboard('{Escape}');
  await ended();
});

test('a locked PDF opens with the right password only', async () => {
  await open('Locked.pdf', await packedDocument('lockedPdf'));
  await expect.element(page.getByText('输入文档密码')).toBeVisible();
  await expect.element(page.getByRole('textbox', { name: '密码' })).toHaveFocus();
  await userEvent.keyboard('{Enter}wrong{Enter}');
  await expect.element(page.getByText('密码错误，请重试')).toBeVisible();
  await page.getByRole('textbox', { name: '密码' }).fill(PDF_PASSWORD);
  await expect.element(page.getByText('密码错误，请重试')).not.toBeInTheDocument();
  await button('打开').click();
  await expect.element(page.getByText('输入文档密码')).not.toBeInTheDocument();
});

test('a file that could not be fetched is fetched anew', async () => {
  const bytes = bytesOf(WORD);
  const { localUri } = await open('Notes.txt', bytes, { isHere: false });
  await expect.element(button('重试')).toBeVisible();
  fileSystem.write(localUri, bytes);
  await button('重试').click();
  await expect.element(button('分享')).toBeVisible();
});

test('an archive is looked through folder by folder', async () => {
  const zip = new ZipWriter(new Uint8ArrayWriter());
  await zip.add('letters/may.txt', new Uint8ArrayReader(bytesOf('Dear Ann')));
  await zip.add('letters/other.bin', new Uint8ArrayReader(bytesOf('?')));
  await zip.add('letters/torn.png', new Uint8ArrayReader(bytesOf('?')));
  await open('Mail.zip', await zip.close());
  await button('查看压缩包内容').click();
  await button('letters').click();
  await button('other.bin').click();
  await expect.element(page.getByText('暂不支持预览此格式')).toBeVisible();
  await button('返回').click();
  await button('may.txt').click();
  await expect.element(button('返回')).toBeVisible();
  await expect.poll(leftOver).toHaveLength(2);
  await button('返回').click();
  await button('torn.png').click();
  // The file is unpacked again, but is still damaged.
  await button('重试').click();
  await expect.element(button('重试')).toBeVisible();
  await button('返回').click();
  await expect.element(button('other.bin')).toBeVisible();
  await button('关闭').click();
  await ended();
});

test('whoever shares a file learns that it failed', async () => {
  await open('Notes.txt', bytesOf('one'));
  await expect.element(button('分享')).toBeVisible();
  vi.spyOn(fileSystem, 'copy').mockRejectedValueOnce(new Error('The disk is full.'));
  await button('分享').click();
  const notice = page.getByText('操作失败，请重试');
  await expect.element(notice).toBeVisible();
  await button('关闭').click();
  await ended();
});

test('a call covers the file, which is there again with its page', async () => {
  const { goTo } = await open('Notes.txt', bytesOf(WORD));
  await expect.element(button('分享')).toBeVisible();
  await goTo('/call');
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  await goTo('/chat');
  await expect.element(button('分享')).toBeVisible();
  await goTo('/call');
  await goTo('/other');
  await ended();
});

test('a film stands where it was when the call began', async () => {
  const { goTo } = await open('Holiday.mp4', await fileSystem.read(await film()));
  const player = () => document.querySelector('video');
  await expect.poll(() => player()?.readyState).toBeGreaterThan(1);
  Object.assign(player() ?? {}, { currentTime: 0.2 });
  await goTo('/call');
  await expect.poll(player).toBeNull();
  await goTo('/chat');
  await expect.poll(() => player()?.currentTime).toBe(0.2);
});

test.each([
  ['another page', ({ goTo }: Awaited<ReturnType<typeof open>>) => goTo('/other')],
  ['another identity', async () => setCurrentIdentity(canonicalDid('b'.repeat(32)))],
])('the preview ends with %s', async (_, leave) => {
  const chat = await open('Notes.txt', bytesOf(WORD));
  await expect.poll(leftOver).toHaveLength(1);
  await leave(chat);
  await ended();
});
