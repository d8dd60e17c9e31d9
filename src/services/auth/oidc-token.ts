import { decodeJwtClaims, decodeJwtPayload } from '@/lib/jwt-payload';
import type { OidcKind } from '@/services/identity/account-seed';

/** An id token that was just given for a sign-in here. */
export interface OidcToken {
  idToken: string;
  kind: OidcKind;
  /** Whose token it has to be. */
  iss: string;
}

interface Inspected {
  /** "" when the token names none. */
  email: string;
  /** Whether the token was made for this sign-in. */
  isOwn: boolean;
}

/** Reads what the screens need. The log learns whether the token fits, but never whose it is. */
export function inspectToken({ idToken, kind, iss }: OidcToken, nonce: string): Inspected {
  const { aud = '', iss: issuer = '', sub, email = '' } = decodeJwtClaims(idToken);
  const isOwn = decodeJwtPayload(idToken)?.nonce === nonce;
  const presence = (claim?: string) => (claim ? '有' : '无');
  console.log(
    `[oidc:${kind}] token claims aud=${aud} iss=${issuer} 期望iss=${iss} nonce匹配=${isOwn}` +
      ` sub=${presence(sub)} email=${presence(email)}`,
  );
  return { email, isOwn };
}

/** For the log: what a server's refusal says. */
export function refusalOf(error: unknown): string {
  const { code = '', status = '', message = '' } = Object(error);
  return `code=${code} status=${status} msg=${message}`;
}
