import { decodeJwtClaims, decodeJwtPayload } from '@/lib/jwt-payload';
import type { OidcKind } from '@/services/identity/account-seed';

/** An id token that was just issued for a sign-in on this device. */
export interface OidcToken {
  idToken: string;
  kind: OidcKind;
  /** The issuer to assume if the token names none. */
  iss: string;
}

interface Inspected {
  /** Empty if the token contains no address. */
  email: string;
  /** Whether the token was issued for this sign-in. */
  isOwn: boolean;
}

/**
 * Reads the values of an id token that the screens need. Also logs what servers check in the token,
 * but no personal data.
 */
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

/** Describes for the log why a sign-in has failed. */
export function refusalOf(error: unknown): string {
  const { code = '', status = '', message = '' } = Object(error);
  return `code=${code} status=${status} msg=${message}`;
}
