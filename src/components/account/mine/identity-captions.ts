import { useEffect, useState } from 'react';
import { type Did, shortDid } from '@/lib/did';
import type { AccountEntry } from '@/services/account/account-list';
import type { MyProfile } from '@/services/account/my-profile';
import { profileOf } from '@/state/my-profile';

export interface IdentityCaption {
  label: string;
  sub?: string;
  /** Whether the second line is the identity's DID, which is drawn in a font of its own. */
  subIsDid: boolean;
  avatarRef?: string | null;
}

/**
 * An identity's name in the list of this phone's identities, and a second line to tell identities
 * with the same name apart.
 */
export function identityCaption(
  did: Did,
  { nickname, username, avatarRef }: Partial<MyProfile> = {},
): IdentityCaption {
  const short = shortDid(did);
  const at = username ? `@${username}` : undefined;
  const label = nickname || at || short;
  const subIsDid = label !== short && !(nickname && at);
  return { label, sub: subIsDid ? short : nickname && at, subIsDid, avatarRef };
}

/**
 * The captions of this phone's identities. They show the DIDs until the identities' profiles have
 * been read.
 */
export function useIdentityCaptions(accounts: readonly AccountEntry[]) {
  const [captions, setCaptions] = useState(new Map<Did, IdentityCaption>());

  useEffect(() => {
    let isCurrent = true;
    const read = async ({ did }: AccountEntry) =>
      [did, identityCaption(did, await profileOf(did))] as const;
    void Promise.all(accounts.map(read)).then((entries) => {
      if (isCurrent) setCaptions(new Map(entries));
    });
    return () => {
      isCurrent = false;
    };
  }, [accounts]);

  return (did: Did): IdentityCaption => captions.get(did) ?? identityCaption(did);
}
