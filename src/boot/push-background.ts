import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { hasPushService } from '@/platform/push/firebase-messaging';
import { markBootStep } from './boot-clock';

// Without a screen, the system has started the app for a push and waits for whoever takes it. With
// one there is time: messaging brings this along. An iPhone isn't active yet at any start.
if (hasPushService && appState.current !== 'active') {
  import('@/services/push/push-background')
    .then(({ startPushes }) => startPushes())
    .catch(logFailure('[push] 注册后台消息处理器失败（杀进程后将收不到推送）:'));
}

markBootStep('pushBackground');
