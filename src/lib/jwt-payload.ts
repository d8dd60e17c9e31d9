/**
 * Reads a token's content without checking its signature. The server that gets the token checks it.
 */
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
  /** If the token has several audiences, this is the first one. */
  aud?: string;
  iss?: string;
}

/** Reads the claims that identify the person and the app. Values that aren't texts are left out. */
export function decodeJwtClaims(jwt: string): JwtClaims {
  const { email, name, sub, iss, aud } = decodeJwtPayload(jwt) ?? {};
  const claims = { email, name, sub, iss, aud: Array.isArray(aud) ? aud[0] : aud };
  return Object.fromEntries(
    Object.entries(claims).filter(([, value]) => typeof value === 'string'),
  );
}
