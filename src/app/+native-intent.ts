const SCHEME = /^quendaapp:\/\//i;
/** The router takes quadratic time to read a link: 43 s for 40,000 letters. No page needs more. */
const MOST_LETTERS = 8000;

interface Link {
  path: string;
  /** Whether the link has started the app. */
  initial: boolean;
}

/** Returns the path to open for a link from outside, or "" to stay on the current page. */
export function redirectSystemPath({ path, initial }: Link): string {
  if (path.length > MOST_LETTERS) return '';
  const target = withoutQuery(path).replace(SCHEME, '').replace(/^\/+/, '');
  if (target === 'apple-callback') {
    console.log('[native-intent] → Apple 网页登录回调(auth session 消费),取消导航');
    return '';
  }
  if (initial) return path;

  // The query must not be logged, because it may contain sign-in codes and tokens.
  console.log('[native-intent] incoming deep link:', withoutQuery(path));
  if (target) return path;
  console.log('[native-intent] → 判为 WC 纯前台回跳,取消导航(留在当前页)');
  return '';
}

const withoutQuery = (path: string): string => path.replace(/[?#].*$/s, '');
