/** What a token says. Nobody here checks its signature: that is up to the server that takes it. */
export function decodeJwtPayload(jwt: string): Record<string, unknown> | undefined {
  try {
    const base64 = (jwt.split('.')[1] ?? '').replaceAll('-', '+').replaceAll('_', '/');
    const padded = base64.padEnd(Math.ceil(base64.length / 4) * 4, '=');
    const bytes = Uint8Array.from(atob(padded), (char) => char.charCodeAt(0));
    const payload = JSON.parse(new TextDecoder().decode(bytes));
    return payload instanceof Object ? payload : undefined;
  } catch {
    return undefined;
  }
}

interface JwtClaims {
  email?: string;
  name?: string;
  sub?: string;
  /** The first, where there are several. */
  aud?: string;
  iss?: string;
}

/** Those that name a person and an app. Whatever isn't a text is left out. */
export function decodeJwtClaims(jwt: string): JwtClaims {
  const { email, name, sub, iss, aud } = decodeJwtPayload(jwt) ?? {};
  const claims = { email, name, sub, iss, aud: Array.isArray(aud) ? aud[0] : aud };
  return Object.fromEntries(
    Object.entries(claims).filter(([, value]) => typeof value === 'string'),
  );
}
