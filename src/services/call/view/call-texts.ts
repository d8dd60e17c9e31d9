import type { CallOutcome } from '@/services/call/device-store/call-store-types';
import type { CallMediaType, CallPhase } from '@/services/call/manager/call-manager-types';

/** Texts of the 1:1 call screens. They are Chinese, and translated where they are shown. */
export const CallText = {
  incomingVoice: '来电…',
  incomingVideo: '邀请您视频通话…',
  outgoing: '呼叫中...',
  peerMicOff: '对方的麦克风未打开',
  selfMicOff: '您的麦克风已关闭',
  invite: '＋',
  busy: '线路繁忙',
  noAnswer: '无人接听',
  failed: '未接通',
  connectionFailed: '呼叫失败',
  deactivated: '该账号已注销',
  connecting: '接通中...',
  rejected: '已拒接',
  retry: '重拨',
  cancel: '取消',
  bannerVoice: '语音通话来电…',
  bannerVideo: '视频通话来电…',
  reconnecting: '正在重连…',
  peerWeak: '对方网络信号弱',
  otherDeviceTitle: '其他设备正在通话',
  otherDeviceOk: '知道了',
} as const;

const OUTCOME_TEXTS: Record<CallOutcome['result'], string> = {
  busy: CallText.busy,
  rejected: CallText.rejected,
  failed: CallText.failed,
  missed: CallText.noAnswer,
};

export const callOutcomeText = (result: CallOutcome['result']): string => OUTCOME_TEXTS[result];

/** Whether this `lastError` means that the two sides couldn't be connected. */
export const isConnectionFailedReason = (lastError: string | undefined): boolean =>
  lastError === 'connect_timeout' || lastError === 'sfu_unreachable';

/** Whether this `lastError` means that the person who was called has deactivated their identity. */
export const isDeactivatedReason = (lastError: string | undefined): boolean =>
  lastError === 'peer_deactivated';

/** Minutes and seconds, with hours if the call is longer than one hour. */
export function formatCallDuration(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const hours = Math.floor(seconds / 3600);
  const rest = [Math.floor(seconds / 60) % 60, seconds % 60].map((part) =>
    String(part).padStart(2, '0'),
  );
  return [...(hours > 0 ? [hours] : []), ...rest].join(':');
}

interface CallPictures {
  connected: boolean;
  localCameraOn: boolean;
  remoteVideoOn: boolean;
  mediaType: CallMediaType;
}

export const shouldShowVideo = ({
  connected,
  localCameraOn,
  remoteVideoOn,
  mediaType,
}: CallPictures): boolean => (connected ? localCameraOn || remoteVideoOn : mediaType === 'video');

/** True until the call has ended, including while it is ending. */
export const isCallLive = (phase: CallPhase): boolean => phase !== 'idle' && phase !== 'ended';
