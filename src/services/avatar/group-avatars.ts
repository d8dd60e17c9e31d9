import type { DidHex } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import { createQueue } from '@/lib/queue';
import { createSnapshot } from '@/lib/snapshot';
import { type AvatarRef, receivedAvatar } from './avatar-ref';

interface GroupAvatarsPorts {
  kvGet(key: string): Promise<unknown>;
  kvSet(key: string, value: unknown): Promise<void>;
  kvRemove(key: string): Promise<void>;
}

/**
 * By group id: a picture, or null where there is none any more. Never a plain object: strangers name groups,
 * and every object has a "toString".
 */
type Pictures = ReadonlyMap<string, AvatarRef | null>;

interface GroupPictures {
  /** What the groups' records say. */
  refs: Pictures;
  /** What was picked on this device: a photo's file, or a built-in picture. */
  picked: Pictures;
  /** What the record said at that time. The pick counts until something newer is shown. */
  pickedOver: Pictures;
}

const NONE: Pictures = new Map();
const NOTHING: GroupPictures = { refs: NONE, picked: NONE, pickedOver: NONE };

/** Which picture a group shows. One that is picked here shows at once. */
export function createGroupAvatars({ kvGet, kvSet, kvRemove }: GroupAvatarsPorts) {
  const groups = createSnapshot(NOTHING);
  const storing = createQueue();
  let owner: DidHex = '';

  const change = (part: Partial<GroupPictures>) => groups.set({ ...groups.get(), ...part });

  async function restore(body: DidHex): Promise<void> {
    const stored = await kvGet(keyOf(body)).catch(logFailure('[group-avatars] 读取群头像失败:'));
    if (body !== owner || typeof stored !== 'object' || !stored) return;
    // What was picked meanwhile counts.
    const { picked } = groups.get();
    // The phone clears away what its camera and its pickers made. Without a picture the record counts.
    const lasting = Object.entries(stored).filter(([, picture]) => receivedAvatar(picture));
    change({ picked: new Map([...lasting, ...picked]) });
    if (picked !== NONE) store();
  }

  function store(): void {
    if (!owner) return;
    const key = keyOf(owner);
    const kept = [...groups.get().picked].filter(([, picture]) => picture);
    storing(() => kvSet(key, Object.fromEntries(kept))).catch(
      logFailure('[group-avatars] 保存群头像失败:'),
    );
  }

  function loadGroupAvatarsForDid(body: DidHex): void {
    owner = body;
    groups.set(NOTHING);
    if (body) void restore(body);
  }

  const getAvatarRef = (group: string): AvatarRef | null => groups.get().refs.get(group) ?? null;
  const getLocalAvatar = (group: string): AvatarRef | null =>
    groups.get().picked.get(group) ?? null;

  return {
    subscribe: groups.subscribe,
    getAvatarRef,
    getLocalAvatar,

    /** Stored pictures come a little later. An empty text unloads. */
    loadGroupAvatarsForDid,

    setGroupAvatarRef(group: string, ref?: AvatarRef | null): void {
      const next = ref || null;
      if (next === getAvatarRef(group)) return;
      change({ refs: new Map(groups.get().refs).set(group, next) });
    },

    setGroupAvatar(group: string, picture?: AvatarRef | null): void {
      const { picked, pickedOver } = groups.get();
      change({
        picked: new Map(picked).set(group, picture || null),
        pickedOver: new Map(pickedOver).set(group, getAvatarRef(group)),
      });
      store();
    },

    /** Whether the pick is still newer than what is displayed for the group's record. */
    isPickNewest(group: string, displayed: AvatarRef | null): boolean {
      const over = groups.get().pickedOver.get(group);
      const ref = getAvatarRef(group);
      const isOutdated = ref !== null && ref !== over && ref === displayed;
      return over !== undefined && getLocalAvatar(group) !== null && !isOutdated;
    },

    /** From now on the group's record counts. */
    settlePick(group: string): void {
      const pickedOver = new Map(groups.get().pickedOver);
      if (pickedOver.delete(group)) change({ pickedOver });
    },

    /** For an identity that leaves this device. */
    clearGroupAvatarsForDid(body: DidHex): void {
      storing(() => kvRemove(keyOf(body))).catch(() => {});
      if (body === owner) loadGroupAvatarsForDid('');
    },
  };
}

const keyOf = (body: DidHex): string => `group-avatars.${body}`;
