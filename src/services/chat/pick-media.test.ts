import { beforeEach, expect, test, vi } from 'vitest';
import { pickDocument, pickFromCamera } from './pick-media';

const phone = vi.hoisted(() => ({
  mayTakePictures: true,
  picture: null as object | null,
  document: null as object | null,
  fileSize: null as number | null,
  remove: vi.fn(),
}));

vi.mock('@/services/app-lock/system-ui', () => ({
  withSystemUI: <T>(operation: () => Promise<T>) => operation(),
  pickFromCamera: async () => phone.picture,
}));
vi.mock('@/platform/media/image-picker', () => ({
  mayTakePictures: async () => phone.mayTakePictures,
}));
vi.mock('@/platform/media/document-picker', () => ({ pickDocument: async () => phone.document }));
vi.mock('@/platform/storage/file-system', () => ({
  fileSystem: {
    cacheFolder: 'file:///cache/',
    remove: phone.remove,
    info: () => phone.fileSize !== null && { isDirectory: false, size: phone.fileSize },
  },
}));

const MB = 1024 * 1024;
const picture = { uri: 'file:///a', mimeType: null, width: 4, height: 3 };
const document = { uri: 'file:///b', name: 'b.txt', mimeType: null, size: 100 * MB };

beforeEach(() => {
  Object.assign(phone, { mayTakePictures: true, picture, document, fileSize: 25 * MB });
});

test('takes a picture', async () => {
  const { uri, width, height } = picture;
  const media = { uri, width, height, mime: 'image/jpeg' };
  expect(await pickFromCamera()).toEqual({ ok: true, media });
});

test('chooses a document, also one whose size has to be looked up', async () => {
  const result = (size: number) => ({
    ok: true,
    media: {
      uri: document.uri,
      mime: 'application/octet-stream',
      meta: { kind: 'file', name: 'b.txt', size },
    },
  });
  expect(await pickDocument()).toEqual(result(100 * MB));
  phone.document = { ...document, size: null };
  expect(await pickDocument()).toEqual(result(25 * MB));
});

test.each([
  ['no permission', pickFromCamera, { mayTakePictures: false }, 'no-permission', '需要相机权限'],
  ['no picture taken', pickFromCamera, { picture: null }, 'canceled', undefined],
  [
    'a picture that the browser cannot draw',
    pickFromCamera,
    { picture: { ...picture, width: 0, height: 0 } },
    'unavailable',
    '此浏览器无法显示这张图片，请作为文件发送',
  ],
  ['no document chosen', pickDocument, { document: null }, 'canceled', undefined],
  [
    'a picture too large',
    pickFromCamera,
    { fileSize: 25 * MB + 1 },
    'too-large',
    '文件超过25MB，无法发送',
  ],
  [
    'a document too large',
    pickDocument,
    { document: { ...document, size: 100 * MB + 1 } },
    'too-large',
    '文件超过100MB，无法发送',
  ],
  [
    'a document that is gone',
    pickDocument,
    { document: { ...document, size: null }, fileSize: null },
    'unavailable',
    '发送失败',
  ],
])('%s', async (_name, pick, change, reason, message) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  Object.assign(phone, change);
  expect(await pick()).toMatchObject({ ok: false, reason });
  expect(Object(await pick()).message).toBe(message);
});

test('the copy that a picker made of a huge film takes no space afterwards', async () => {
  const uri = 'file:///cache/DocumentPicker/film.mkv';
  phone.document = { ...document, uri, size: 3000 * MB };
  expect(await pickDocument()).toMatchObject({ reason: 'too-large' });
  expect(phone.remove).toHaveBeenCalledExactlyOnceWith(uri);
});
