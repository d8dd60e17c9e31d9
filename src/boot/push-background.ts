import { logFailure } from '@/lib/errors';
import { markBootStep } from './boot-clock';

// The system may have started the app for a push, without a screen, and then waits for who takes it.
import('@/services/push/push-background')
  .then(({ startPushes }) => startPushes())
  .catch(logFailure('[push] 注册后台消息处理器失败（杀进程后将收不到推送）:'));

markBootStep('pushBackground');
