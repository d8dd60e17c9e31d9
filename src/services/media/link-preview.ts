import { fetchUnlogged } from '@/diagnostics/log-capture';
import { logFailure } from '@/lib/errors';
import { pictureSize } from '@/lib/picture-size';
import { readBodyStart } from '@/lib/read-body-start';
import { decodeGbk } from '@/platform/storage/gbk';
import type { FrameMediaRef } from '@/services/chat/codecs/media-items';
import {
  FETCH_MAX_BYTES,
  FETCH_TIMEOUT_MS,
  IMAGE_MAX_BYTES,
  isPreviewWorthSending,
  type LinkPreview,
  ogImageUrl,
  parseOgTags,
} from '@/services/chat/link-preview';
import { followRedirects } from './follow-redirects';
import { addressBehind } from './home-network';
import { uploadSealed } from './objects/sealed-upload';

const PAGE_MAX_BYTES = 4 * 1024 * 1024;

interface LinkPreviewPorts {
  fetch: typeof fetch;
  uploadSealed: typeof uploadSealed;
}

/**
 * Makes link cards. The sender's device reads the page, so that receivers see the card without
 * revealing their address to the page's owner.
 */
export function createLinkPreviewFetcher(ports: LinkPreviewPorts) {
  async function request<T>(
    url: string,
    headers: Record<string, string>,
    read: (response: Response, address: string) => Promise<T | null>,
  ): Promise<T | null> {
    const controller = new AbortController();
    const timer = setTimeout(() => controller.abort(), FETCH_TIMEOUT_MS);
    try {
      // Without `credentials` phones would store the page's cookies, and all identities would share
      // them.
      const options = { headers, credentials: 'omit', signal: controller.signal } as const;
      const found = await followRedirects(ports.fetch, url, options);
      return found && (await read(found.response, found.address));
    } finally {
      clearTimeout(timer);
      // Phones would go on loading what nobody has read, and keep it in memory.
      controller.abort();
    }
  }

  const fetchPage = (url: string) =>
    request(url, { Accept: 'text/html' }, async (response, address) => {
      const type = response.headers.get('content-type') ?? '';
      if (!/text\/html|application\/xhtml/i.test(type)) return null;
      if (announcedBytes(response) > PAGE_MAX_BYTES) return null;
      // `FETCH_MAX_BYTES` counts characters. Each takes at most three bytes in the supported
      // encodings.
      const html = decodePage(await readBodyStart(response, 3 * FETCH_MAX_BYTES), type);
      return { html, address };
    });

  async function fetchImage(url: string): Promise<FrameMediaRef | undefined> {
    const picture = await request(url, {}, async (response) =>
      announcedBytes(response) > IMAGE_MAX_BYTES
        ? null
        : readBodyStart(response, IMAGE_MAX_BYTES + 1),
    );
    // The page chooses the address. Whatever answers there, only a picture is passed on.
    const isPicture = picture && pictureSize(picture) !== null;
    if (isPicture && picture.length <= IMAGE_MAX_BYTES) return ports.uploadSealed(picture);
  }

  return {
    /** Returns null if no card can be made, for any reason. */
    async fetchLinkPreview(url: string): Promise<LinkPreview | null> {
      try {
        const page = await fetchPage(url);
        if (!page) return null;
        const preview = parseOgTags(page.html, url);
        const imageUrl = ogImageUrl(page.html, page.address);
        const allowedUrl = imageUrl && addressBehind(page.address, imageUrl);
        const image =
          allowedUrl && (await fetchImage(allowedUrl).catch(logFailure('[link] 缩略图处理失败:')));
        const found = image ? { ...preview, image } : preview;
        return isPreviewWorthSending(found) ? found : null;
      } catch (error) {
        logFailure('[link] 抓预览失败:')(error);
        return null;
      }
    },
  };
}

/**
 * Decodes a web page. Older Chinese pages aren't in UTF-8, but their header or their first lines
 * name the encoding.
 */
function decodePage(start: Uint8Array, type: string): string {
  const page = new TextDecoder().decode(start);
  const [, charset = ''] = /charset\s*=\s*["']?([\w-]+)/i.exec(type + page.slice(0, 1024)) ?? [];
  return (/^gb/i.test(charset) ? decodeGbk(start) : page).slice(0, FETCH_MAX_BYTES);
}

const announcedBytes = ({ headers }: Response): number => Number(headers.get('content-length'));

export const { fetchLinkPreview } = createLinkPreviewFetcher({
  fetch: fetchUnlogged,
  uploadSealed,
});
