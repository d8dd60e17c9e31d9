import { expect, test, vi } from 'vitest';
import { renderHook } from 'vitest-browser-react';
import { canonicalDid, didHex } from '@/lib/did';
import { loadAvatarDisplayCache } from '@/services/avatar/avatar-display-cache';
import { openAccountDb } from './db/account-db';
import {
  dropPick,
  loadGroupAvatarsForDid,
  setGroupAvatar,
  setGroupAvatarRef,
  useGroupAvatar,
} from './group-avatars';

const [ME, GROUP] = [canonicalDid('1'.repeat(32)), '2'.repeat(32)] as const;

test('a picture picked here shows at once, and until that of the group’s record does', async () => {
  vi.spyOn(console, 'info').mockReturnValue();
  await loadAvatarDisplayCache(ME, await openAccountDb(ME));
  loadGroupAvatarsForDid(didHex(ME));
  const { result } = await renderHook(() => useGroupAvatar(GROUP));
  const shows = (picture: string | null) => expect.poll(() => result.current).toBe(picture);
  await shows(null);

  setGroupAvatarRef(GROUP, 'builtin:mood-01');
  await shows('builtin:mood-01');
  setGroupAvatar(GROUP, 'builtin:mood-02');
  await shows('builtin:mood-02');
  // The group's record doesn't have the new picture yet: it has none, or the former one. Neither
  // may replace what the user has just chosen.
  setGroupAvatarRef(GROUP, null);
  setGroupAvatarRef(GROUP, 'builtin:mood-01');
  await shows('builtin:mood-02');
  setGroupAvatarRef(GROUP, 'builtin:mood-03');
  await shows('builtin:mood-03');

  // The user picks two pictures in a row, and neither of them can be uploaded.
  setGroupAvatar(GROUP, 'builtin:mood-04');
  setGroupAvatar(GROUP, 'builtin:mood-05');
  dropPick(GROUP, 'builtin:mood-04');
  await shows('builtin:mood-05');
  dropPick(GROUP, 'builtin:mood-05');
  await shows('builtin:mood-03');

  loadGroupAvatarsForDid('');
  // The last picture stays while nobody is signed in, and after the next sign-in until the group's
  // record has been read again.
  await shows('builtin:mood-03');
  loadGroupAvatarsForDid(didHex(ME));
  await shows('builtin:mood-03');
});
