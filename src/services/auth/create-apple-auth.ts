import { hasCode, logFailure } from '@/lib/errors';
import type { AuthBrowserAnswer } from '@/platform/sign-in/auth-browser';

interface AppleAuthPorts {
  /**
   * The settings of Apple's sign-in page. If they are missing, signing in with Apple isn't
   * possible.
   */
  readonly webLogin: {
    authorizeUrl: string;
    servicesId: string;
    /** Apple sends its answer to this address, which then redirects to `returnUrl`. */
    redirectUri: string;
  } | null;
  readonly returnUrl: string;
  openAuthBrowser(url: string, returnUrl: string): Promise<AuthBrowserAnswer>;
}

export function createAppleAuth(ports: AppleAuthPorts) {
  async function askApple(nonce: string): Promise<{ idToken: string } | null> {
    const { webLogin, returnUrl, openAuthBrowser } = ports;
    if (!webLogin) return null;

    const query = Object.entries({
      response_type: 'code id_token',
      response_mode: 'form_post',
      client_id: webLogin.servicesId,
      redirect_uri: webLogin.redirectUri,
      scope: 'name email',
      // Android may show an earlier attempt's page again, instead of opening a new one. Its answer is
      // as good if it has the same nonce, so the nonce also serves as the state.
      state: nonce,
      nonce,
    }).map(([name, value]) => `${name}=${encodeURIComponent(value)}`);
    const { type, url } = await openAuthBrowser(
      `${webLogin.authorizeUrl}?${query.join('&')}`,
      returnUrl,
    );
    if (type !== 'success' || !url) {
      console.info('[apple-auth] 登录未完成:', type);
      return null;
    }

    const answer = parseCallbackParams(url);
    if (answer.state !== nonce) {
      console.warn('[apple-auth] 回调 state 不一致,已拒绝(伪造或串会话)');
      return null;
    }
    if (!answer.id_token) {
      console.warn('[apple-auth] 回调未携带 id_token');
      return null;
    }
    return { idToken: answer.id_token };
  }

  return {
    parseCallbackParams,

    /**
     * Returns null if the user cancels or the sign-in fails. Throws only if the browser has blocked
     * the sign-in window, because then the user has to allow pop-ups.
     */
    signInWithApple: (nonce: string): Promise<{ idToken: string } | null> =>
      askApple(nonce).catch((error) => {
        logFailure(`[apple-auth] 登录失败 ${error?.code ?? ''}:`)(error);
        if (hasCode(error, 'ERR_POPUP_BLOCKED')) throw error;
        return null;
      }),
  };
}

/**
 * Reads the parameters of the address to which the sign-in page returns. It never contains a
 * fragment, so "#" is treated like any other character.
 */
function parseCallbackParams(url: string): Partial<Record<string, string>> {
  const start = url.indexOf('?');
  const pieces = start < 0 ? [] : url.slice(start + 1).split('&');
  return Object.fromEntries(pieces.filter(Boolean).map(nameAndValue));
}

function nameAndValue(piece: string): [name: string, value: string] {
  const [name = ''] = piece.split('=', 1);
  const value = piece.slice(name.length + 1);
  try {
    return [decodeURIComponent(name), decodeURIComponent(value)];
  } catch {
    return [name, value];
  }
}
