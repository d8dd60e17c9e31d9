import { outsideAddress } from '@/lib/outside-address';

const SCHEME = /^quendaapp:\/\//i;

interface Link {
  path: string;
  /** Whether the link has started the app. */
  initial: boolean;
}

/** Returns the path to open for a link from outside, or "" to stay on the current page. */
export function redirectSystemPath({ path, initial }: Link): string {
  const address = outsideAddress(path);
  const target = withoutQuery(address).replace(SCHEME, '').replace(/^\/+/, '');
  if (target === 'apple-callback') {
    console.log('[native-intent] → Apple 网页登录回调(auth session 消费),取消导航');
    return '';
  }
  if (initial) return address;

  // The query must not be logged, because it may contain sign-in codes and tokens.
  console.log('[native-intent] incoming deep link:', withoutQuery(address));
  if (target) return address;
  console.log('[native-intent] → 判为 WC 纯前台回跳,取消导航(留在当前页)');
  return '';
}

const withoutQuery = (path: string): string => path.replace(/[?#].*$/s, '');
