import type { Page } from 'playwright';
import { openApp } from './browser/open-app.ts';
import { compare } from './measure.ts';

const COUNT = 1000;

const { openPhone, close } = await openApp();

/** A conversation of texts, or of as many pictures, all of which are on the phone. */
async function openConversation(kind: 'pictures' | 'texts'): Promise<Page> {
  const page = await openPhone(); page.on("console", (m) => /^T /.test(m.text()) && console.log(m.text()));
  const arePictures = kind === 'pictures';
  await page.evaluate(
    async ({ arePictures, COUNT }) => {
      const { chats, images, router } = appStores();
      const peer = `did:zq:${'b'.repeat(32)}`;
      const id = chats.addConversation(peer, 'Ben');
      const now = Date.now();

      const texts: string[] = [];
      for (let seq = 1; seq <= COUNT; seq++) {
        if (!arePictures) {
          texts.push('Shall we meet at the station? '.repeat(1 + (seq % 4)));
          continue;
        }
        const canvas = new OffscreenCanvas(1200, 900);
        const paper = canvas.getContext('2d');
        if (!paper) throw new Error('This browser draws nothing');
        paper.fillStyle = `hsl(${seq % 360} 60% 60%)`;
        paper.fillRect(0, 0, 1200, 900);
        const file = await canvas.convertToBlob({ type: 'image/jpeg' });
        const bytes = new Uint8Array(await file.arrayBuffer());
        const sha256 = String(seq).padStart(64, '0');
        const ref = { ck: 'ck', nonce: 'nonce', sha256, size: bytes.length };
        await images.saveCachedImage(`did:zq:${'a'.repeat(32)}`, ref, bytes);
        const frame = { ref, thumbnail: ref, mediaType: 'image', mime: 'image/jpeg', w: 4, h: 3 };
        if (seq % 100 === 0) console.log("T " + seq + " " + performance.now());
        texts.push(`\0\0media:${JSON.stringify(frame)}`);
      }
      console.log("T merge " + performance.now());
      chats.beginMergeBatch();
      for (const [index, text] of texts.entries()) {
        const seq = index + 1;
        const ts = now - (COUNT - seq) * 60_000;
        const order = { l: ts, c: 0, dev: 'd1', seq };
        chats.appendIncomingMessage(peer, { id: `d1:${seq}`, text, ts, order });
      }
      chats.endMergeBatch();
      console.log("T merged " + performance.now());
      router.push(`/chat/${id}`);
    },
    { arePictures, COUNT },
  );
  await page.getByTestId('chat-message-input').waitFor();
  return page;
}

/** Up and down again, in steps of a quick finger, with what each step draws. */
const scroll = (page: Page) =>
  page.locator('section').evaluate(async (list) => {
    for (let step = -50; step <= 50; step++) {
      list.scrollTop = (Math.abs(step) - 50) * 300;
      list.dispatchEvent(new Event('scroll'));
      await new Promise((resolve) => setTimeout(resolve));
      list.getBoundingClientRect();
    }
  });

const t0=Date.now(); setInterval(()=>console.log(Math.round((Date.now()-t0)/1000)),5000).unref(); const [pictures, texts] = [await openConversation("pictures"), await openConversation("texts")]; console.log("open");
// The database is still writing.
await texts.waitForTimeout(10_000);

await compare('scrolling through 1,000 pictures, against 1,000 texts', {
  work: () => scroll(pictures),
  yardstick: () => scroll(texts),
  atMost: 1.5,
});

await close();
