import { expect } from 'vitest';
import type { Phone } from './browser-phone.ts';
import { SLOW } from './headless/callers.ts';
import { expectKnown } from './headless/newcomers.ts';
import { test } from './kit.ts';

declare global {
  interface Window {
    /** The notifications that the page is showing. Tests can't ask the browser for them. */
    shownNotifications: Set<Notification>;
    hasWorkerShown?: boolean;
  }
}

/** Members of the global object that exist only in a service worker. */
interface WorkerScope {
  registration: ServiceWorkerRegistration;
  Clients: { prototype: { openWindow(): Promise<void> } };
  WindowClient: { prototype: { focus(): Promise<void> } };
  NotificationEvent: new (type: string, init: { notification?: Notification }) => Event;
}

/** Allows notifications, and records those that the page shows. */
async function allowNotifications({ page }: Phone): Promise<void> {
  await page.context().grantPermissions(['notifications']);
  await page.evaluate(() => {
    const shown = new Set<Notification>();
    window.shownNotifications = shown;
    const { close } = Notification.prototype;
    Notification.prototype.close = function () {
      shown.delete(this);
      close.call(this);
    };
    window.Notification = new Proxy(Notification, {
      construct(target, args: [string, NotificationOptions]) {
        const notification = new target(...args);
        for (const other of shown) if (other.tag === notification.tag) shown.delete(other);
        shown.add(notification);
        return notification;
      },
    });
  });
}

const expectShown = ({ page }: Phone, ...texts: string[]) =>
  expect
    .poll(
      () =>
        page.evaluate(() =>
          [...window.shownNotifications].map(({ title, body }) => `${title}: ${body}`),
        ),
      SLOW,
    )
    .toEqual(texts);

async function choosePreview({ page, press }: Phone, level: string): Promise<void> {
  await press('通知预览');
  await page.getByRole('radio', { name: level }).click();
  await page.getByRole('button', { name: `通知预览 ${level}` }).waitFor();
}

test('a hidden page notifies of messages, calls and invitations', async ({
  openPhone,
  startPhone,
}) => {
  const [ann, ben] = await Promise.all([openPhone('ann'), startPhone('ben')]);
  const [did] = await Promise.all([ann.signUp(), ben.create('google', 'ben@example.com')]);
  await allowNotifications(ann);
  await ben.setNickname('Ben');
  await ben.write(did, 'Hello Ann');
  await ann.see('Hello Ann');
  await expectShown(ann);

  await ann.turnToPage(false);
  await ben.write(did, 'Are you there?');
  await expectShown(ann, 'Ben: 你有一条新消息');
  await ann.turnToPage(true);
  await expectShown(ann);

  await ann.page.getByRole('tab', { name: '我的' }).click();
  await ann.press('通知与声音');
  await choosePreview(ann, '隐藏发件人与内容');
  await ann.turnToPage(false);
  await ben.write(did, 'It is a secret');
  await expectShown(ann, 'Kelbo: 你有一条新通知');
  await ann.turnToPage(true);
  await expectShown(ann);
  await choosePreview(ann, '你有一条新消息');

  await ann.turnToPage(false);
  await ben.call(did);
  await expectShown(ann, 'Ben: 语音通话来电');
  await ben.hangUp();
  await expectShown(ann, 'Ben: 语音通话 · 已取消');
  await ann.turnToPage(true);
  await expectShown(ann);

  const group = await ben.makeGroup('Walks', [did]);
  await ann.turnToPage(false);
  await ben.write(group, 'Who comes along?');
  await expectShown(ann, 'Walks: 你有一条新消息');
  await ann.turnToPage(true);
  await expectShown(ann);

  await ben.startMeeting(group);
  await ann.turnToPage(false);
  expect(await ben.inviteToMeeting(did)).toBe(true);
  await expectShown(ann, 'Walks: 语音通话来电');
  await ann.page.evaluate(() => {
    for (const notification of window.shownNotifications) {
      notification.dispatchEvent(new Event('click'));
    }
  });
  await expectShown(ann);
  await ann.turnToPage(true);
  await ann.press('加入');
});

test('what was read on another device is no longer notified on a hidden page', async ({
  network,
  openPhone,
  startPhone,
}) => {
  const [eva, tablet, gil] = await Promise.all([
    openPhone('eva'),
    startPhone('tablet'),
    startPhone('gil'),
  ]);
  const [did] = await Promise.all([eva.signUp(), gil.create('google', 'gil@example.com')]);
  await gil.setNickname('Gil');
  await allowNotifications(eva);
  const masks = await gil.makePrivateGroup('Masks');
  await tablet.recover('google', 'eva@example.com');
  await tablet.joinGroup(await gil.inviteTo(masks));
  await expectKnown(gil, masks, 1);
  await eva.see('Masks');

  await eva.turnToPage(false);
  await gil.write(masks, 'Guess who');
  await expectShown(eva, 'Kelbo: 你有一条新消息');
  await tablet.received(masks, 'Guess who');
  const reports = () => network.state.preferences.list().length;
  const before = reports();
  await tablet.open(masks);
  await expect.poll(reports, SLOW).toBe(before + 1);
  await gil.write(did, 'It was me');
  await expectShown(eva, 'Gil: 你有一条新消息');
});

test('in browsers of phones a worker notifies', async ({ openPhone, startPhone }) => {
  const [amy, bob] = await Promise.all([openPhone('amy'), startPhone('bob')]);
  const [did] = await Promise.all([amy.signUp(), bob.create('google', 'bob@example.com')]);
  await amy.page.context().grantPermissions(['notifications']);
  await amy.page.evaluate(() => {
    window.Notification = new Proxy(Notification, {
      construct() {
        throw new TypeError('Illegal constructor');
      },
    });
    const worker = ServiceWorkerRegistration.prototype;
    const { showNotification } = worker;
    worker.showNotification = async function (...args) {
      await showNotification.apply(this, args);
      window.hasWorkerShown = true;
    };
  });
  const shown = () =>
    amy.page.evaluate(async () => {
      // Chromium loses a notification if `getNotifications` is called while it is being shown.
      if (!window.hasWorkerShown) return [];
      const worker = await navigator.serviceWorker.getRegistration();
      return (await worker?.getNotifications())?.map(({ body }) => body);
    });
  await amy.turnToPage(false);
  await bob.write(did, 'Are you there?');
  await expect.poll(shown, SLOW).toEqual(['你有一条新消息']);

  const [worker] = amy.page.context().serviceWorkers();
  const press = worker?.evaluate(async () => {
    const scope = globalThis as unknown as WorkerScope;
    const { registration, Clients, WindowClient, NotificationEvent } = scope;
    const [notification] = await registration.getNotifications();
    return new Promise((resolve) => {
      WindowClient.prototype.focus = async () => resolve('the page comes forward');
      Clients.prototype.openWindow = async () => resolve('a second page opens');
      dispatchEvent(new NotificationEvent('notificationclick', { notification }));
    });
  });
  await expect(press).resolves.toBe('the page comes forward');
  await amy.page.evaluate(() => {
    window.hasWorkerShown = false;
  });
  await bob.write(did, 'Hello?');
  await expect.poll(shown, SLOW).toEqual(['你有一条新消息']);
  await amy.turnToPage(true);
  await expect.poll(shown, SLOW).toEqual([]);
});
