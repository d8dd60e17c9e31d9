/** Takes the screenshots for the README: `npx tsx scripts/take-screenshots.ts`. */

import './node-variants.ts';
import { mkdir } from 'node:fs/promises';
import { chromium } from 'playwright';
import type { HeadlessPhone } from '../e2e/headless/start-phone.ts';
import { launchOptions } from '../test/chromium.ts';

const { startLocalNetwork } = await import('../localnet/network.ts');
const { serveWebApp } = await import('../localnet/web-app.ts');
const { createPhone } = await import('../e2e/browser-phone.ts');
const { MEDIA_ARGS } = await import('../e2e/media-rooms/serve-page.ts');
const { bundlePhone } = await import('../e2e/headless/bundle-phone.ts');
const { startPhone } = await import('../e2e/headless/start-phone.ts');
const { letter } = await import('@/components/file-preview/document-fixture');
const { buildWebApp } = await import('./build-web-app.ts');

const FOLDER = 'artwork/screenshots';

const LAKE = `<body style="margin:0"><svg width="900" height="600" viewBox="0 0 90 60">
  <defs><linearGradient id="sky" x2="0" y2="1"><stop stop-color="#f6b38a"/><stop offset="1" stop-color="#fde7c8"/></linearGradient></defs>
  <rect width="90" height="60" fill="url(#sky)"/><circle cx="62" cy="21" r="5" fill="#fff4d6"/>
  <path d="M0 36 18 14l9 10 8-8 20 20z" fill="#6d7fa8"/><path d="M34 36 58 20l12 9 8-5 12 12z" fill="#8c9cc0"/>
  <rect y="36" width="90" height="24" fill="#4f78a0"/><path d="M55 38h14M52 42h20M57 46h10M60 51h5" stroke="#ffe2b0" stroke-width=".8"/>
  <path d="M0 60V47q14-5 30 2t24 11z" fill="#2f4a45"/><path d="m9 47 3-13 3 13zm8 1 2.500-10 2.500 10z" fill="#263d39"/>
</svg>`;

const network = await startLocalNetwork();
const app = await serveWebApp({ folder: await buildWebApp(), config: network.config });
const program = await bundlePhone();
const browser = await chromium.launch({
  ...launchOptions,
  args: [...launchOptions.args, ...MEDIA_ARGS],
});
const phones: HeadlessPhone[] = [];

async function somebody(name: string) {
  const phone = await startPhone({ program, config: network.config });
  phones.push(phone);
  const did = await phone.create('google', `${name}@example.com`);
  await phone.setNickname(name);
  return { phone, did };
}

const context = await browser.newContext({
  baseURL: `http://localhost:${app.port}`,
  locale: 'zh-CN',
  viewport: { width: 360, height: 720 },
  deviceScaleFactor: 2,
  permissions: ['microphone'],
});
const { page, ...ada } = createPhone('Ada', await context.newPage());

async function take(name: string): Promise<void> {
  // Pictures are still loading, and animations are still running.
  await page.waitForTimeout(1500);
  await page.screenshot({ path: `${FOLDER}/${name}.jpg`, type: 'jpeg', quality: 80 });
}

async function draw(): Promise<Uint8Array> {
  const canvas = await context.newPage();
  await canvas.setViewportSize({ width: 900, height: 600 });
  await canvas.setContent(LAKE);
  const picture = await canvas.screenshot();
  await canvas.close();
  return picture;
}

await mkdir(FOLDER, { recursive: true });
await page.goto('/');
const did = await ada.signUp();
await page.goto('/language');
await page.getByRole('radio', { name: 'English' }).click();
await ada.see('Language');

const [ben, mia, tom] = await Promise.all(['Ben', 'Mia', 'Tom'].map(somebody));
if (!ben || !mia || !tom) throw new Error('Somebody is missing.');
const hikes = await ben.phone.makeGroup('Sunday hikes', [did, mia.did, tom.did]);
while ((await mia.phone.talk(hikes)).length === 0) await page.waitForTimeout(200);
await mia.phone.write(hikes, 'Train at 8:12, platform 3');
await tom.phone.write(did, 'Thanks again for yesterday!');
const list = [
  'Packing list',
  'Two slices of bread each',
  'Something against the sun',
  'A map, in case there is no network',
  'No phones at the lake!',
];
const lines = list.map((line) => `<w:p><w:r><w:t>${line}</w:t></w:r></w:p>`).join('');
await mia.phone.sendFile(did, 'Packing list.docx', await letter(lines));
await ben.phone.sendPictures(did, [await draw()], 'The lake this morning');
await ben.phone.write(did, 'Are you coming along on Sunday?');

await page.goto('/');
await ada.press('Ben');
await page.getByRole('button', { name: 'Download' }).first().click();
await ada.write('Message', "Of course! I'll bring the sandwiches");
await ada.press('Send');
await take('chat');
await ada.press('Voice call');
while ((await ben.phone.ownCall()).phase !== 'ringing') await page.waitForTimeout(200);
await ben.phone.answer();
await ada.see(/^00:0[3-9]$/);
await take('call');
await ada.press('Hang up');
await ada.see('Call duration');

await page.goto('/');
await ada.press('Sunday hikes');
await tom.phone.write(hikes, "I'll be there!");
await take('group');

await page.goto('/');
await ada.see('Ben');
await take('chats');

await ada.press('Mia');
await ada.press('Packing list');
await take('document');

await browser.close();
for (const phone of phones) await phone.remove();
await app.stop();
await network.stop();
