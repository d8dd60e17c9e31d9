import { didHex } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { fileSystem } from '@/platform/storage/file-system';
import { prepareAvatarFile } from '@/services/avatar/avatar-files';
import { currentIdentity } from '@/state/accounts';
import { profileSnapshot, setMyAvatarRef, uploadAvatar } from '@/state/my-profile';

const PHOTO = `${fileSystem.cacheFolder}photo.png`;

export async function setPicture(png: Uint8Array): Promise<void> {
  fileSystem.write(PHOTO, png);
  const did = currentIdentity() ?? NOBODY;
  await setMyAvatarRef(did, await uploadAvatar(PHOTO, did));
}

/** Returns the profile picture that `ref` names, by default this phone's own. */
export async function picture(ref = profileSnapshot().avatarRef): Promise<Uint8Array | null> {
  const did = currentIdentity();
  return did && ref ? fileSystem.read(await prepareAvatarFile(didHex(did), ref)) : null;
}
