export type PermissionScene = 'camera' | 'video' | 'mic' | 'photos' | 'notifications';

/** The name of each permission, and what the app needs it for. */
export const PERMISSION_COPY: Record<PermissionScene, { title: string; sub: string }> = {
  camera: { title: '开启相机', sub: '用于拍照和扫码' },
  video: { title: '开启摄像头', sub: '用于视频通话' },
  mic: { title: '开启麦克风', sub: '用于发送语音消息和语音通话' },
  photos: { title: '开启相册', sub: '用于发送图片和视频' },
  notifications: { title: '开启通知', sub: '用于接收新消息和通话提醒' },
};
