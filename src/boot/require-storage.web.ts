import { logFailure } from '@/lib/errors';
import { showStartNotice } from './start-notice.web';

/**
 * Some browsers have no database in private windows. There the app would seem to work, but would
 * receive nothing and forget everything. So it doesn't start, and says why.
 */
export async function requireStorage(): Promise<void> {
  try {
    await navigator.storage.getDirectory();
  } catch (error) {
    logFailure('[boot] 浏览器不提供存储:')(error);
    showStartNotice('此窗口无法保存数据', '请改用普通窗口（非隐私浏览），并允许本网站保存数据');
    await new Promise(() => {});
  }
}
