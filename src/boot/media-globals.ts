import { registerMediaGlobals } from '@/platform/calls/sfu-media';
import { markBootStep } from './boot-clock';

/** The reason why calls and meetings are unavailable. `null` if they work. */
export const liveKitGlobalsError: unknown = register();
export const liveKitGlobalsReady = liveKitGlobalsError === null;

markBootStep('livekit');

function register(): unknown {
  try {
    registerMediaGlobals();
    return null;
  } catch (error) {
    console.error(
      '[boot] 音视频组件注册失败，音视频功能不可用，app 其余部分不受影响。请检查：' +
        '1. 新旧原生模块架构是否兼容；2. 原生 WebRTC 库是否已打包进 app；' +
        '3. 构建时是否已同步依赖。',
      error,
    );
    return error ?? new Error('media registration failed');
  }
}
