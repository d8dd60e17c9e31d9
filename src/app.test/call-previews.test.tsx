import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { CallScreen } from '@/components/call/call-screen';
import { GroupCallScreen } from '@/components/call/group/group-call-screen';
import { CALL_PREVIEW_CASES, previewOf } from '@/services/call/call-preview-cases';
import { showCall } from '@/services/call/device-store/call-store';
import { openRoutes } from './open-route';

const SEEN: Record<(typeof CALL_PREVIEW_CASES)[number], string | RegExp> = {
  outgoing: '呼叫中...',
  'outgoing-video': '呼叫中...',
  incoming: '来电…',
  'incoming-video': '邀请您视频通话…',
  connected: '012…def',
  'connected-mic-off': '您的麦克风已关闭',
  // The video covers the other person's name, so the test looks for the duration.
  'connected-video': /^\d+:\d\d:\d\d$/,
  reconnecting: '正在重连…',
  'peer-weak': '对方网络信号弱',
  'peer-lost': '无人接听',
  'other-device': '其他设备正在通话',
  busy: '线路繁忙',
  missed: '无人接听',
  rejected: '已拒接',
  group: '3 人参与',
};

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue();
});

test.each(CALL_PREVIEW_CASES)('a call that is %s can be seen', async (name) => {
  await page.viewport(402, 874);
  const preview = previewOf(name);
  showCall(preview);
  const screen = await openRoutes(
    {
      './index.tsx': () => null,
      './call/[meetingId].tsx': CallScreen,
      './call/group.tsx': GroupCallScreen,
    },
    `/call/${preview.call?.meetingId || 'over'}`,
  );
  await expect.element(screen.getByText(SEEN[name]).first()).toBeVisible();
});
