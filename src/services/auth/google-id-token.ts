import type { GoogleAnswer } from '@/platform/sign-in/google-sign-in';

export const GOOGLE_ISSUER = 'https://accounts.google.com';
export const APPLE_ISSUER = 'https://appleid.apple.com';

/** Returns null if the user has canceled. */
export function googleIdToken(answer: GoogleAnswer): string | null {
  if (answer.type === 'error') throw answer.error;
  if (answer.type !== 'success') return null;
  if (!answer.idToken) throw new Error('未获取到 id_token');
  return answer.idToken;
}
