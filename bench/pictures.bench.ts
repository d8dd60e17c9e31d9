import type { Page } from 'playwright';
import { openApp } from './browser/open-app.ts';
import { compare, sized } from './measure.ts';

const COUNT = sized(1000, 50);

const { openPhone, close } = await openApp();

/**
 * Opens a conversation with `COUNT` texts, or with `COUNT` pictures that are already on the phone.
 */
async function openConversation(kind: 'pictures' | 'texts'): Promise<Page> {
  const page = await openPhone();
  const arePictures = kind === 'pictures';
  await page.evaluate(
    async ({ arePictures, COUNT }) => {
      const { canonicalDid, images } = appStores();
      const texts: string[] = [];
      for (let seq = 1; seq <= COUNT; seq++) {
        if (!arePictures) {
          texts.push('Shall we meet at the station? '.repeat(1 + (seq % 4)));
          continue;
        }
        const canvas = new OffscreenCanvas(400, 300);
        const paper = canvas.getContext('2d', { willReadFrequently: true });
        if (!paper) throw new Error('This browser draws nothing');
        paper.fillStyle = `hsl(${seq % 360} 60% 60%)`;
        paper.fillRect(0, 0, 400, 300);
        const file = await canvas.convertToBlob({ type: 'image/jpeg' });
        const bytes = new Uint8Array(await file.arrayBuffer());
        const sha256 = String(seq).padStart(64, '0');
        const ref = { ck: 'ck', nonce: 'nonce', sha256, size: bytes.length };
        await images.saveCachedImage(canonicalDid('a'.repeat(32)), ref, bytes);
        const frame = { ref, thumbnail: ref, mediaType: 'image', mime: 'image/jpeg', w: 4, h: 3 };
        texts.push(`\0\0media:${JSON.stringify(frame)}`);
      }
      await openTalk(texts);
    },
    { arePictures, COUNT },
  );
  await page.getByTestId('chat-message-input').waitFor();
  return page;
}

/** Scrolls up and down again, and makes the browser lay out the page after each step. */
const scroll = (page: Page) =>
  page.locator('section').evaluate(async (list) => {
    for (let step = -50; step <= 50; step++) {
      list.scrollTop = (Math.abs(step) - 50) * 300;
      list.dispatchEvent(new Event('scroll'));
      await new Promise((resolve) => setTimeout(resolve));
      list.getBoundingClientRect();
    }
  });

const [pictures, texts] = [await openConversation('pictures'), await openConversation('texts')];
// The database is still writing the messages, which would slow down the measurement.
await texts.waitForTimeout(sized(10_000, 0));

await compare('scrolling through 1,000 pictures, against 1,000 texts', {
  work: () => scroll(pictures),
  yardstick: () => scroll(texts),
  atMost: 1.5,
});

await close();
