import type { Locator } from 'playwright';
import { expect } from 'vitest';
import type { Phone } from './browser-phone.ts';
import { join } from './headless/person.ts';
import { test } from './kit.ts';

async function signUp(phone: Phone): Promise<string> {
  await phone.press('创建身份');
  await phone.signIn('使用 Google 账号创建', `${phone.name}@example.com`);
  const did = await phone.page.getByText(/^[0-9a-f]{32}$/).textContent();
  await phone.press('开始聊天');
  await phone.see('还没有聊天');
  return `did:zq:${did}`;
}

test('a second tab starts nothing, and goes on when the first one closes', async ({
  openPhone,
}) => {
  const ada = await openPhone('ada');
  await signUp(ada);
  await ada.open('/language');
  await ada.page.getByRole('radio', { name: 'English' }).click();
  await ada.see('Language');
  const second = await ada.page.context().newPage();
  const connections: string[] = [];
  second.on('websocket', (socket) => connections.push(socket.url()));
  // Every object has a "toString", so the router must not take it for a parameter.
  await second.goto('/?toString=1');
  await second.getByText('The app is open in another tab').waitFor();
  expect(connections).toEqual([]);

  await ada.page.close();
  await second.getByText('No chats yet').waitFor();
  await expect.poll(() => connections.length).toBeGreaterThan(0);
});

test('a page that has lost its storage starts anew', async ({ appAddress, openPhone }) => {
  const { page, see } = await openPhone('liv');
  await see('创建身份');
  // Once an iPhone has ended the process that keeps a page's storage, the page can open nothing.
  await page.evaluate(() => {
    IDBFactory.prototype.open = () => {
      const error = new DOMException('lost', 'UnknownError');
      const request = { error } as IDBOpenDBRequest;
      setTimeout(() => request.onerror?.(new Event('error')));
      return request;
    };
  });
  const browser = await page.context().newCDPSession(page);
  const kept = { origin: appAddress, storageTypes: 'indexeddb' };
  const closeDatabases = () => browser.send('Storage.clearDataForOrigin', kept);
  await Promise.all([page.waitForEvent('load'), closeDatabases()]);
  await see('创建身份');
});

test('each visit begins with the fonts that the last one needed', async ({ openPhone }) => {
  const { page } = await openPhone('kim');
  const greek = '/fonts/RobotoMono-Medium-greek.woff2';
  // The stored list of fonts is changed on a page without the app, because the app overwrites it
  // when the user leaves its page.
  await page.goto('/fonts/LICENSE-roboto-mono.txt');
  await page.evaluate((font) => localStorage.setItem('first-fonts', `["${font}"]`), greek);

  const earlyFonts = async () => {
    await page.waitForFunction(() => {
      const { fonts } = document;
      return fonts.status === 'loaded' && [...fonts].some(({ status }) => status === 'loaded');
    });
    const links = await page.locator('link[rel=preload][as=font]').all();
    return Promise.all(links.map((link) => link.getAttribute('href')));
  };
  await page.goto('/');
  expect(await earlyFonts()).toEqual([greek]);
  await page.reload();
  const needed = await earlyFonts();
  expect(needed.length).toBeGreaterThan(0);
  expect(needed).not.toContain(greek);
  // If the browser asked the server again whether they had changed, it would show the first texts in
  // another font until the answer.
  const asked = await page.evaluate(() => {
    const files = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    return files.filter(({ transferSize }) => transferSize > 0).map(({ name }) => name);
  });
  expect(asked.filter((address) => needed.includes(new URL(address).pathname))).toEqual([]);
});

test('a scroll bar moves its list, and takes no room from it', async ({
  openPhone,
  startPhone,
}) => {
  const ida = await openPhone('ida');
  const { page } = ida;
  const { width = 0, height = 0 } = page.viewportSize() ?? {};
  const [did, [jim]] = await Promise.all([signUp(ida), join(startPhone, 'jim')]);
  for (let line = 1; line <= 30; line += 1) await jim.phone.write(did, `Line ${line}`);

  const placeOf = async (shown: Locator) => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await shown.boundingBox()) ?? {};
    return { left: x, top: y, right: x + width, bottom: y + height };
  };
  async function drag(direction: 'up' | 'down'): Promise<void> {
    const bar = page.locator('.scroll-bar');
    // The first move of the mouse only loads the bar.
    const isShown = async () => {
      await page.mouse.move(100, 300);
      await page.mouse.move(100, 500);
      return bar.isVisible();
    };
    await expect.poll(isShown).toBe(true);
    const { right, top, bottom } = await placeOf(bar);
    const [from, to] = direction === 'up' ? [bottom - 10, 0] : [top + 10, height];
    await page.mouse.move(right - 4, from);
    await page.mouse.down();
    await page.mouse.move(right - 4, to);
    await page.mouse.up();
  }

  await ida.press('Line 30');
  await page.getByLabel('Line 30', { exact: true }).waitFor();
  await ida.write('输入消息', 'Hel');
  await drag('up');
  await page.getByLabel('Line 1', { exact: true }).waitFor();
  await page.keyboard.type('lo');
  expect(await page.getByRole('textbox', { name: '输入消息' }).inputValue()).toBe('Hello');

  await ida.open('/language');
  const languages = page.getByRole('radio');
  await drag('down');
  await expect.poll(async () => (await placeOf(languages.last())).bottom).toBeLessThan(height);
  const { left, right } = await placeOf(languages.last());
  expect(left).toBe(width - right);
});

test('when a page can’t be drawn, people can try again', async ({ openPhone }) => {
  const finn = await openPhone('finn');
  await signUp(finn);
  await finn.page.getByRole('tab', { name: '我的' }).click();
  const breakPages = await finn.page.evaluateHandle(() => {
    const { observe } = ResizeObserver.prototype;
    ResizeObserver.prototype.observe = function (element) {
      if (!element.closest('[role=alert]')) throw new Error('broken by a test');
      observe.call(this, element);
    };
    return { end: () => Object.assign(ResizeObserver.prototype, { observe }) };
  });
  await finn.press('设备');
  await finn.see('操作失败，请重试');
  await breakPages.evaluate(({ end }) => void end());
  await finn.press('重试');
  await finn.see('还没有聊天');
});

test('a page that the browser translates still shows the newest text', async ({
  openPhone,
  startPhone,
}) => {
  const nora = await openPhone('nora');
  const [did, [olaf]] = await Promise.all([signUp(nora), join(startPhone, 'olaf')]);
  await olaf.phone.write(did, 'Good morning');
  await nora.see('Good morning');
  // Browsers replace every text that the page lets them translate.
  await nora.page.evaluate(() => {
    // Firefox doesn't ask the whole document, only the body and what is in it.
    document.documentElement.translate = true;
    for (const { childNodes, translate } of document.querySelectorAll<HTMLElement>('main *')) {
      for (const node of translate ? childNodes : []) {
        if (node instanceof Text) node.replaceWith(node.data);
      }
    }
  });
  await olaf.phone.write(did, 'Good night');
  await nora.see('Good night');
});

test('menus and editors close by the way back and from beside the page', async ({
  openPhone,
  startPhone,
}) => {
  const dora = await openPhone('dora');
  const { page } = dora;
  const [did, [eva]] = await Promise.all([signUp(dora), join(startPhone, 'eva')]);
  for (let line = 1; line <= 30; line += 1) await eva.phone.write(did, `Line ${line}`);
  await dora.see(/^Line 30$/);
  await page.setViewportSize({ width: 1200, height: 800 });
  // People usually come from another page, so the browser's history must contain one.
  await page.goto('about:blank');
  await page.goto('/');

  /** If the app prevents going back, `goBack` never ends, so it isn't awaited. */
  const goBack = () => void page.goBack().catch(() => {});
  const menu = page.getByRole('menu');
  const open = () => page.getByText('Line 30').first().click({ button: 'right' });
  await open();
  await menu.waitFor();
  goBack();
  await menu.waitFor({ state: 'detached' });
  await open();
  await menu.waitFor();
  // Firefox reports its Back button in the same way as this.
  await page.evaluate(() => history.back());
  await menu.waitFor({ state: 'detached' });
  await open();
  await menu.waitFor();
  await page.mouse.click(50, 400);
  await menu.waitFor({ state: 'detached' });
  goBack();
  await page.waitForURL('about:blank');

  await page.goto('/');

  await dora.press('Line 30');
  await page.getByLabel('Line 30', { exact: true }).waitFor();
  const oldest = page.getByLabel('Line 1', { exact: true });
  await page.mouse.move(50, 400);
  await expect
    .poll(async () => {
      await page.mouse.wheel(0, -800);
      return oldest.isVisible();
    })
    .toBe(true);

  await page.goto('/profile');
  await dora.press('昵称');
  await dora.write('昵称', 'Dora');
  await Promise.all([dora.see('昵称已保存'), page.keyboard.press('Enter')]);
  await page.keyboard.press('Enter');
  const editor = page.getByRole('main').getByRole('textbox', { name: '昵称' });
  await editor.waitFor();
  await page.keyboard.press('Escape');
  await editor.waitFor({ state: 'detached' });

  await dora.press('更换头像');
  const [dialog] = await Promise.all([
    page.waitForEvent('filechooser'),
    dora.press('从相册中选择'),
  ]);
  await Promise.all([dora.see('头像已更新'), dialog.setFiles('src/assets/images/favicon.png')]);

  // After going back, the button that was pressed by keyboard has the focus again.
  await page.goto('/mine');
  const privacy = page.getByRole('button', { name: '隐私与安全' });
  await privacy.press('Enter');
  await dora.see('两步验证');
  goBack();
  await expect.poll(() => privacy.evaluate((it) => it === document.activeElement)).toBe(true);
});

test('the app comes with the licences of its packages, and of those inside document pages', async ({
  appAddress,
}) => {
  const licences = await (await fetch(`${appAddress}/licences.txt`)).text();
  expect(licences).toContain('Copyright (c) Meta Platforms');
  expect(licences).toContain('Copyright 2014 PDFium Authors');
});
