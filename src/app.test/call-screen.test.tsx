import { router, Stack } from 'expo-router';
import { beforeEach, expect, test, vi } from 'vitest';
import type { Locator } from 'vitest/browser';
import { BelowCallBand } from '@/components/call/below-call-band';
import { CallOverlay } from '@/components/call/call-overlay';
import { CallPermissionOverlay } from '@/components/call/call-permission-overlay';
import { CallScreen } from '@/components/call/call-screen';
import { ScreenMessage } from '@/components/ui/screen';
import { shortDid } from '@/lib/did';
import { askCallPermissionSettings } from '@/services/call/call-permission-prompt';
import { callActions, currentDeviceState, showCall } from '@/services/call/device-store/call-store';
import type { CallState } from '@/services/call/manager/call-manager-types';
import { noCall } from '@/services/call/manager/current-call';
import { newDid } from './new-did';
import { openRoute, openRoutes } from './open-route';

const BEN = newDid('b');
const MEETING = 'ABEiM0RVZneImaq7zN3u_w';
const Nothing = () => null;

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
  showCall({ call: noCall(), outcome: null, isRemoteVideoOn: false });
});

/** Simulates a change in the call store. */
const call = (changes: Partial<CallState>) =>
  showCall({ call: { ...noCall(), meetingId: MEETING, peerDid: BEN, ...changes } });

async function open() {
  const screen = await openRoutes(
    {
      './_layout.tsx': () => (
        <>
          <BelowCallBand>
            <Stack screenOptions={{ headerShown: false }} />
          </BelowCallBand>
          <CallOverlay />
        </>
      ),
      './index.tsx': Nothing,
      './chat.tsx': () => <ScreenMessage>Hello</ScreenMessage>,
      './call/[meetingId].tsx': CallScreen,
    },
    '/chat',
  );
  const button = (name: string) => screen.getByRole('button', { name, exact: true });
  const isAt = (path: string) => expect.poll(() => location.pathname).toBe(path);
  return { screen, button, isAt };
}

test('a call that rings comes to the front, and can be answered or declined', async () => {
  const accept = vi.spyOn(callActions, 'accept').mockReturnValue();
  const reject = vi.spyOn(callActions, 'reject').mockResolvedValue();
  const { screen, button, isAt } = await open();
  call({ phase: 'ringing', mediaType: 'video' });
  await isAt(`/call/${MEETING}`);
  await expect.element(screen.getByText('邀请您视频通话…')).toBeVisible();
  await button('接听').click();
  await button('拒接').click();
  expect([accept.mock.calls, reject.mock.calls]).toEqual([[[MEETING]], [[MEETING]]]);

  call({ phase: 'ringing', accepting: 'in-app' });
  await expect.element(screen.getByText('接通中...')).toBeVisible();
  await expect.element(button('静音')).toBeDisabled();
  // Browsers choose the loudspeaker themselves, so the user can't switch it.
  await expect.element(button('听筒')).toBeDisabled();
  call({ phase: 'ending', localHangup: true });
  await isAt('/chat');
});

test('the user can go on elsewhere while a call rings or runs, and come back', async () => {
  const { screen, button, isAt } = await open();
  call({ phase: 'calling', isCaller: true });
  await isAt(`/call/${MEETING}`);
  await button('缩小通话窗口').click();
  await isAt('/chat');
  await expect.element(button('返回通话')).toBeVisible();
  const boxOf = (shown: Locator) => shown.element().getBoundingClientRect();
  const page = screen.getByText('Hello');
  expect(boxOf(page).top).toBeGreaterThanOrEqual(boxOf(button('返回通话')).bottom);
  call({ phase: 'connecting', isCaller: true });
  await button('返回通话').click();
  await isAt(`/call/${MEETING}`);

  call({ phase: 'connected', connectedAt: Date.now() });
  await button('缩小通话窗口').click();
  await expect.element(button('返回通话')).toBeVisible();
  await expect.element(screen.getByRole('timer')).toHaveTextContent(/^00:0\d$/);
  call({ phase: 'idle', meetingId: '' });
  await expect.element(button('返回通话')).not.toBeInTheDocument();
});

test('the end of a call closes its screen, not the one above it', async () => {
  const { isAt } = await open();
  call({ phase: 'connected', connectedAt: Date.now() });
  await isAt(`/call/${MEETING}`);
  router.push('/?above');
  await isAt('/');
  call({ phase: 'idle', meetingId: '' });
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(location.pathname).toBe('/');
  router.back();
  await isAt('/chat');
});

test('whoever calls in vain learns why, and can call again', async () => {
  const redial = vi.spyOn(callActions, 'redial').mockReturnValue();
  const { screen, button, isAt } = await open();
  call({ phase: 'calling', isCaller: true });
  await isAt(`/call/${MEETING}`);
  call({ phase: 'ending', isCaller: true, localHangup: true, endedByApp: true });
  const outcome = { result: 'busy', peerDid: BEN, mediaType: 'audio' } as const;
  showCall({ outcome, call: noCall() });
  await expect.element(screen.getByText('线路繁忙')).toBeVisible();
  // The page closes after two seconds. A click of the test runner may be too late on a busy
  // machine, so the click is made from within the page.
  await expect.element(button('重拨')).toBeEnabled();
  // New buttons ignore presses for half a second, so "重拨" is pressed until it reacts.
  await vi.waitFor(() => {
    (button('重拨').element() as HTMLElement).click();
    expect(redial).toHaveBeenCalledOnce();
  });
  await isAt('/chat');
});

test("the small picture shows whoever isn't on the large one", async () => {
  const { screen, button, isAt } = await open();
  call({ phase: 'connected', connectedAt: Date.now(), mediaType: 'video' });
  await isAt(`/call/${MEETING}`);
  await expect.element(button('切换画面')).not.toBeInTheDocument();
  showCall({ devices: { ...currentDeviceState(), cameraOn: true, micOn: false } });
  await expect.element(screen.getByText('您的麦克风已关闭')).toBeVisible();
  const peer = screen.getByText(shortDid(BEN));
  await expect.element(peer).toBeVisible();
  await button('切换画面').click();
  // The user's own video now fills the screen, in place of the other person's name.
  await expect.element(peer).not.toBeInTheDocument();
  await expect.poll(() => button('切换画面').element().querySelector('svg, img')).not.toBeNull();
  await expect.element(button('切换前后置摄像头')).toBeEnabled();
});

test('a browser has no settings page, so without a camera the call goes on', async () => {
  const screen = await openRoute(CallPermissionOverlay, '/chat');
  for (const [scene, then] of [
    ['mic', 'settings'],
    ['video', 'decline'],
  ] as const) {
    const answer = askCallPermissionSettings(scene);
    await screen.getByRole('button', { name: '知道了' }).click();
    expect(await answer).toBe(then);
  }
});
