import type { ReactNode } from 'react';
import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { film } from '@/platform/media/film-fixture';
import { fileSystem as files } from '@/platform/storage/file-system';
import { PASSWORD, packedDocument } from './document-fixture';
import { ImageFilePreview } from './image-file-preview';
import { LocalVideoPreview } from './local-video-preview';
import { OfficeFilePreview } from './office-file-preview';
import type { FilePreviewSession } from './preview-session';
import { PreviewSessionProvider, usePreviewSession } from './preview-session-provider';

/** Renders a viewer inside a sheet, and returns the session object that controls the preview. */
async function open(viewer: ReactNode) {
  let session: FilePreviewSession | null = null;
  function Sheet() {
    session = usePreviewSession();
    return <View style={{ height: 400 }}>{viewer}</View>;
  }
  const screen = await render(
    <PreviewSessionProvider sourceKey="file" onInvalidated={() => {}}>
      <Sheet />
    </PreviewSessionProvider>,
  );
  if (!session) throw new Error('no session');
  return { screen, session: session as FilePreviewSession };
}

const frames = () => document.querySelectorAll('iframe').length;

test('a locked document opens with its password, and leaves no copy behind', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const uri = `${files.cacheFolder}${crypto.randomUUID()}`;
  files.write(uri, await packedDocument('lockedDocx'));
  const onError = vi.fn();
  const { screen, session } = await open(
    <OfficeFilePreview
      {...{ uri, onError, kind: 'docx', name: 'Report' }}
      zoomPercent={100}
      searchQuery=""
      searchMove={{ sequence: 0, delta: 1 }}
      onSearchResult={() => {}}
    />,
  );
  const prompt = () => session.getSnapshot().passwordPrompt;
  await expect.poll(prompt).toMatchObject({ name: 'Report', error: false });
  session.submitPassword(prompt()?.id ?? 0, 'wrong');
  await expect.poll(prompt).toMatchObject({ error: true, busy: false });
  session.submitPassword(prompt()?.id ?? 0, PASSWORD);
  await expect.poll(() => session.getSnapshot().phase).toBe('ready');
  // Only the page that shows the document is left. The hidden page that decrypted it has been
  // removed.
  expect(frames()).toBe(1);
  const copies = `${files.cacheFolder}office-preview-v1/`;
  expect(files.list(copies)).toHaveLength(1);
  await screen.unmount();
  await expect.poll(() => files.list(copies)).toEqual([]);
  expect(onError).not.toHaveBeenCalled();
});

test('a video plays when asked to, until the sheet closes', async () => {
  const onError = vi.fn();
  const { session } = await open(<LocalVideoPreview uri={await film()} onError={onError} />);
  const video = document.querySelector('video') as HTMLVideoElement;
  expect([video.controls, video.paused]).toEqual([true, true]);
  video.loop = true;
  await userEvent.click(page.elementLocator(document.body));
  await video.play();
  session.beginClosing();
  await expect.poll(() => video.paused).toBe(true);
  expect(onError).not.toHaveBeenCalled();
});

test('a picture can be enlarged', async () => {
  const canvas = new OffscreenCanvas(30, 40);
  canvas.getContext('2d')?.fillRect(0, 0, 30, 40);
  const uri = `${files.cacheFolder}${crypto.randomUUID()}.png`;
  files.write(uri, new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer()));
  await open(<ImageFilePreview uri={uri} onError={() => {}} />);
  const picture = () => document.querySelector('img') as HTMLImageElement;
  await expect.poll(() => picture()?.naturalWidth).toBe(30);
  const { height } = picture().getBoundingClientRect();
  const turn = { deltaY: -100, ctrlKey: true, bubbles: true, cancelable: true };
  await expect
    .poll(() => {
      picture().dispatchEvent(new WheelEvent('wheel', turn));
      return picture().getBoundingClientRect().height;
    })
    .toBeGreaterThan(height * 2);
});

test('a picture with more pixels than a phone can hold is a failure', async () => {
  const header = new DataView(new ArrayBuffer(24));
  for (const [at, text] of [
    [0, '\x89PNG'],
    [12, 'IHDR'],
  ] as const)
    for (const [offset, letter] of [...text].entries())
      header.setUint8(at + offset, letter.charCodeAt(0));
  header.setUint32(16, 30_000);
  header.setUint32(20, 30_000);
  const uri = `${files.cacheFolder}${crypto.randomUUID()}.png`;
  files.write(uri, new Uint8Array(header.buffer));
  const onError = vi.fn();
  await open(<ImageFilePreview uri={uri} onError={onError} />);
  await expect.poll(() => onError.mock.calls).toEqual([['Too many pixels']]);
});

test('a damaged video is a failure', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const uri = `${files.cacheFolder}${crypto.randomUUID()}`;
  files.write(uri, new Uint8Array(99));
  const onError = vi.fn();
  await open(<LocalVideoPreview uri={uri} onError={onError} />);
  await expect.poll(() => onError.mock.calls).toEqual([['ERR_VIDEO_PREVIEW']]);
});
