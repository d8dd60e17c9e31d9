/** The result of a sign-in with Google or Apple, from which an identity is found or created. */
export interface OidcCredential {
  kind: 'apple' | 'google';
  idToken: string;
  email?: string;
  name?: string;
}

type SignedIn = Omit<OidcCredential, 'kind'>;

export const createAppleCredentialAdapter =
  (signIn: (nonce: string) => Promise<SignedIn | null>) =>
  async (nonce: string): Promise<OidcCredential | null> =>
    credentialOf('apple', await signIn(nonce));

export const createGoogleCredentialAdapter =
  (signIn: () => Promise<Partial<SignedIn> | null | undefined>) =>
  async (): Promise<OidcCredential | null> =>
    credentialOf('google', await signIn());

function credentialOf(
  kind: OidcCredential['kind'],
  signedIn: Partial<SignedIn> | null | undefined,
): OidcCredential | null {
  const { idToken, email, name } = signedIn ?? {};
  return idToken ? { kind, idToken, ...(email && { email }), ...(name && { name }) } : null;
}
