import { useState } from 'react';
import type { ViewStyle } from 'react-native';
import { CameraPreviewModal } from '@/components/call/video/camera-preview-modal';
import { ConfirmDialog } from '@/components/ui/confirm-dialog';
import { PermissionSheet } from '@/components/ui/permission-sheet';
import { useT } from '@/i18n/i18n';
import type { ConferenceState } from '@/services/conference/conference-store';
import { CallColors, ConfColors, ConfMetrics } from '@/theme/call-design';
import { ConferenceActionMenu } from './conference-action-menu';
import { ConferenceMemberMenu } from './conference-member-menu';
import { ConferenceSettingsSheet } from './conference-settings-sheet';
import type { ConferenceControls } from './hooks/use-conference-controls';
import type { ConferenceMembers } from './hooks/use-conference-members';

export type ConferenceDialog = 'more' | 'settings' | 'end';

interface Props {
  open: ConferenceDialog | null;
  onChange: (open: ConferenceDialog | null) => void;
  conference: ConferenceState;
  isHost: boolean;
  controls: ConferenceControls;
  people: ConferenceMembers;
  /** Where a member's menu is on the screen. By default it is in the middle. */
  memberMenuAnchor?: ViewStyle;
  /** Whether this user can't join because the meeting is full. */
  isFull: boolean;
  onLeaveFullRoom: () => void;
}

/**
 * All menus and dialogs of a meeting, whether it shows its members in a list or one of them on the
 * whole screen.
 */
export function ConferenceDialogs({ open, onChange, isFull, onLeaveFullRoom, ...props }: Props) {
  const { conference, controls } = props;
  const t = useT();
  const close = () => onChange(null);
  return (
    <>
      <MemberMenu {...props} />
      <ConferenceActionMenu
        visible={open === 'more'}
        onDismiss={close}
        anchor={{ right: ConfMetrics.padH, top: 89 }}
        items={[
          { key: 'settings', label: '群视频设置', onPress: () => onChange('settings') },
          { key: 'end', label: '结束视频通话', danger: true, onPress: () => onChange('end') },
        ]}
      />
      <ConferenceSettingsSheet
        visible={open === 'settings'}
        muteOnJoin={props.people.muteOnJoin}
        onChangeMuteOnJoin={props.people.setMuteOnJoin}
        onDismiss={close}
      />
      <ConfirmDialog
        visible={open === 'end'}
        tone="dark"
        title="结束视频通话"
        message="确认结束此次视频通话"
        confirmLabel="确定"
        confirmColor={ConfColors.leave}
        cancelLabel={t('取消')}
        onCancel={close}
        onConfirm={() => {
          close();
          controls.leave();
        }}
      />
      <ConfirmDialog
        visible={isFull}
        tone="dark"
        title="会议人数已满"
        message="当前会议已达人数上限，暂时无法加入。可等待其他成员离开后再试。"
        confirmLabel="我知道了"
        confirmColor={CallColors.modalAction}
        onConfirm={onLeaveFullRoom}
      />
      {controls.isPreviewing && (
        <CameraPreviewModal
          visible
          initialFacing={conference.cameraFacing}
          onCancel={controls.cancelPreview}
          onConfirm={controls.confirmPreview}
        />
      )}
      <PermissionSheet
        visible={controls.permission !== undefined}
        scene={controls.permission ?? 'mic'}
        onDismiss={controls.closePermission}
      />
    </>
  );
}

type MenuProps = Pick<Props, 'isHost' | 'people' | 'memberMenuAnchor'>;

function MemberMenu({ isHost, people, memberMenuAnchor }: MenuProps) {
  const { menuMember: member, closeMenu, choose } = people;
  const isMuted = isHost ? member?.mutedByHost : member?.locallyMuted;
  // The last value is kept, so that the menu's text doesn't change while the menu fades out.
  const [muted, setMuted] = useState(false);
  if (isMuted !== undefined && isMuted !== muted) setMuted(isMuted);
  return (
    <ConferenceMemberMenu
      visible={member !== undefined}
      isHost={isHost}
      muted={muted}
      onSelect={(choice) => member && choose(member.did, choice)}
      onDismiss={closeMenu}
      anchor={memberMenuAnchor}
    />
  );
}
