import { readFile } from 'node:fs/promises';
import { Uint8ArrayReader, Uint8ArrayWriter, ZipWriter } from '@zip.js/zip.js';
import { expect } from 'vitest';
import {
  letter,
  PASSWORD,
  packedDocument,
  pdf,
  slides,
  WORD,
  workbook,
} from '@/components/file-preview/document-fixture';
import { join } from './headless/person.ts';
import { test } from './kit.ts';

/**
 * The text of a PDF is transparent and lies above the drawing, so the test only waits until it is
 * attached.
 */
const THERE = { state: 'attached' } as const;

async function lockedArchive(): Promise<Uint8Array> {
  const zip = new ZipWriter(new Uint8ArrayWriter(), { password: PASSWORD });
  await zip.add('letters/May.pdf', new Uint8ArrayReader(pdf(WORD)));
  await zip.add('letters/June.txt', new Uint8ArrayReader(new TextEncoder().encode(WORD)));
  return zip.close();
}

test('received documents are read, searched, unlocked and saved', async ({
  openPhone,
  startPhone,
}) => {
  const ada = await openPhone('ada');
  const { page } = ada;
  const [did, [ben]] = await Promise.all([ada.signUp(), join(startPhone, 'ben')]);
  await ben.phone.setNickname('Ben');

  const sheet = page.getByRole('dialog').first();
  const document = page.frameLocator('iframe').getByText(WORD).first();
  const button = (name: string) => sheet.getByRole('button', { name, exact: true });

  async function open(name: string, bytes: Uint8Array): Promise<void> {
    await ben.phone.sendFile(did, name, bytes);
    await ada.press(name.slice(0, name.indexOf('.')));
  }

  async function close(): Promise<void> {
    await button('关闭').click();
    await sheet.waitFor({ state: 'detached' });
  }

  /** Pulls the sheet down by its title. Below it, the mouse would move the document instead. */
  async function pullDown(title: string): Promise<void> {
    await sheet.getByText(title).hover();
    await page.mouse.down();
    await page.mouse.move(201, 400, { steps: 5 });
    await page.mouse.up();
    await sheet.waitFor({ state: 'detached' });
  }

  async function unlock(): Promise<void> {
    const field = sheet.getByRole('textbox', { name: '密码' });
    await field.fill('wrong');
    await button('打开').click();
    await sheet.getByText('密码错误，请重试').waitFor();
    await field.fill(PASSWORD);
    await button('打开').click();
  }

  await ben.phone.write(did, 'Here they come');
  await ada.press('Ben');
  const documents = {
    'Plan.pdf': pdf(WORD),
    'Letter.docx': await letter(`<w:p><w:r><w:t>${WORD}</w:t></w:r></w:p>`),
    'Talk.pptx': await slides(WORD),
    'Rows.xlsx': workbook([[WORD]], 'xlsx'),
    'Notes.txt': new TextEncoder().encode(WORD),
  };
  for (const [name, bytes] of Object.entries(documents)) {
    await open(name, bytes);
    await document.waitFor(THERE);
    const [saved] = await Promise.all([page.waitForEvent('download'), button('分享').click()]);
    expect(saved.suggestedFilename()).toBe(name);
    expect(new Uint8Array(await readFile(await saved.path()))).toEqual(bytes);
    await close();
  }

  await open('Secret.doc', await packedDocument('lockedDoc'));
  await unlock();
  await document.waitFor(THERE);
  await button('更多').click();
  await sheet.getByRole('menuitem', { name: '搜索' }).click();
  await page.keyboard.type(WORD.toLowerCase());
  await sheet.getByText(/^第 1 \/ \d+ 个结果$/).waitFor();
  await page.keyboard.press('Escape');
  await pullDown('Secret');

  await open('Mail.zip', await lockedArchive());
  await button('查看压缩包内容').click();
  await unlock();
  await button('letters').click();
  await button('May.pdf').click();
  await document.waitFor(THERE);
  await button('返回').click();
  await button('June.txt').click();
  await document.waitFor(THERE);
  await button('返回').click();
  await button('May.pdf').waitFor();
});
