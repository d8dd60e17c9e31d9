import { View } from 'react-native';
import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { ConferenceMember } from '@/services/conference/conference-store';
import { didNamed } from '../../../../test/did-named';
import { longPress } from '../../../../test/long-press';
import { ConferenceMemberMenu } from './conference-member-menu';
import { ConferenceMemberRow } from './conference-member-row';
import { ConferenceStage } from './conference-stage';

const memberOf = (name: string, changes: Partial<ConferenceMember> = {}): ConferenceMember => ({
  did: didNamed(name),
  name,
  isSelf: false,
  micOn: true,
  videoOn: false,
  speaking: false,
  locallyMuted: false,
  mutedByHost: false,
  reconnecting: false,
  weak: false,
  mediaLost: false,
  ...changes,
});

const ann = memberOf('Ann', { isSelf: true, speaking: true });
const ben = memberOf('Ben', { speaking: true });

test.each<[string, Partial<ConferenceMember>, string, string]>([
  ['who speaks', { speaking: true }, 'Ben, 正在发言', '静音'],
  ['this user', { speaking: true, isSelf: true }, 'Ben, 您自己', '静音'],
  ['who is away', { speaking: true, reconnecting: true }, 'Ben, 正在重连…', '静音'],
  ['whom the host has muted', { mutedByHost: true }, 'Ben', '取消静音'],
])('the row of %s', async (_, changes, label, mic) => {
  const onToggleMic = vi.fn();
  const member = { ...memberOf('Ben'), ...changes };
  const screen = await render(<ConferenceMemberRow member={member} onToggleMic={onToggleMic} />);
  await expect.element(screen.getByRole('button', { name: label, exact: true })).toBeDisabled();
  await screen.getByRole('button', { name: mic, exact: true }).click();
  expect(onToggleMic).toHaveBeenCalledOnce();
  await screen.rerender(<ConferenceMemberRow member={member} />);
  await expect.element(screen.getByRole('button', { name: mic, exact: true })).toBeDisabled();
});

test('only the host can remove somebody, and the menu closes first', async () => {
  const calls: string[] = [];
  const menu = (isHost: boolean) => (
    <ConferenceMemberMenu
      visible
      isHost={isHost}
      muted
      onSelect={(choice) => calls.push(choice)}
      onDismiss={() => calls.push('closed')}
    />
  );
  const screen = await render(menu(false));
  await expect.element(screen.getByRole('menuitem', { name: '取消静音' })).toBeVisible();
  expect(screen.getByRole('menuitem').elements()).toHaveLength(2);
  await screen.rerender(menu(true));
  await screen.getByRole('menuitem', { name: '移除' }).click();
  await expect.poll(() => calls).toEqual(['closed', 'remove']);
});

const actions = {
  onPickStage: vi.fn(),
  onLongPressThumb: vi.fn(),
  onToggleSpeaker: vi.fn(),
  onToggleCamera: vi.fn(),
  onToggleMic: vi.fn(),
  onLeave: vi.fn(),
  onBack: vi.fn(),
  onMore: vi.fn(),
};

const stageOf = (members: ConferenceMember[], changes: object = {}) => (
  <View style={{ height: 874, width: 402 }}>
    <ConferenceStage
      members={members}
      stageDid={ben.did}
      micOn
      cameraOn={false}
      cameraFacing="front"
      speakerOn
      micMutedByHost={false}
      bottomInset={0}
      {...actions}
      {...changes}
    />
  </View>
);

test('the stage shows one member, and all of them below', async () => {
  await page.viewport(402, 874);
  const screen = await render(stageOf([ann, ben, memberOf('Cat')]));
  await expect.element(screen.getByText('2 个人正在发言')).toBeVisible();
  await expect.element(screen.getByText('正在发言', { exact: true })).toBeVisible();
  await screen.getByRole('button', { name: 'Cat' }).click();
  expect(actions.onPickStage).toHaveBeenCalledWith(didNamed('Cat'));
  await longPress(screen.getByRole('button', { name: 'Ann' }), 700);
  expect(actions.onLongPressThumb).not.toHaveBeenCalled();
  await longPress(screen.getByRole('button', { name: 'Ben' }), 700);
  expect(actions.onLongPressThumb).toHaveBeenCalledWith(ben.did);

  await screen.rerender(stageOf([ann], { speakerDisabled: true, micMutedByHost: true }));
  await expect.element(screen.getByText('1 个人正在发言')).toBeVisible();
  expect(screen.getByText('Ben').elements()).toEqual([]);
  await expect.element(screen.getByRole('button', { name: '免提已开' })).toBeDisabled();
  await expect.element(screen.getByRole('switch', { name: '摄像头' })).not.toBeChecked();
  await screen.getByRole('switch', { name: '你已被禁言' }).click();
  expect(actions.onToggleMic).toHaveBeenCalledOnce();
});
