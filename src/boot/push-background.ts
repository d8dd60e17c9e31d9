import { logFailure } from '@/lib/errors';
import { appState } from '@/platform/app-state';
import { hasPushService } from '@/platform/push/firebase-messaging';
import { markBootStep } from './boot-clock';

// If the app starts in the background, the system has started it for a push, and waits for a
// handler. Otherwise there is no hurry: messaging loads the handler later. `hasPushService` leaves
// out iPhones, which never count as active at this moment.
if (hasPushService && appState.current !== 'active') {
  import('@/services/push/push-background')
    .then(({ startPushes }) => startPushes())
    .catch(logFailure('[push] 注册后台消息处理器失败（杀进程后将收不到推送）:'));
}

markBootStep('pushBackground');
