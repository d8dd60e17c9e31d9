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
 * Pictures by group id. Null means that there is none. A Map, because strangers choose group ids,
 * and a plain object has inherited keys such as "toString".
 */
type Pictures = ReadonlyMap<string, AvatarRef | null>;

interface GroupPictures {
  /** Which picture each group's record at the store names. */
  refs: Pictures;
  /** Pictures that the user has picked on this device: a photo's file, or a built-in picture. */
  picked: Pictures;
  /**
   * The picture in the group's record when the user picked a new one. The picked one is shown until
   * the record contains a newer picture.
   */
  pickedOver: Pictures;
}

const NONE: Pictures = new Map();
const NOTHING: GroupPictures = { refs: NONE, picked: NONE, pickedOver: NONE };

/** Decides which picture a group shows. One that the user picks here is shown at once. */
export function createGroupAvatars({ kvGet, kvSet, kvRemove }: GroupAvatarsPorts) {
  const groups = createSnapshot(NOTHING);
  const storing = createQueue();
  let owner: DidHex = '';

  const change = (part: Partial<GroupPictures>) => groups.set({ ...groups.get(), ...part });

  async function restore(body: DidHex): Promise<void> {
    const stored = await kvGet(keyOf(body)).catch(logFailure('[group-avatars] 读取群头像失败:'));
    if (body !== owner || typeof stored !== 'object' || !stored) return;
    // Pictures that the user has picked while the stored ones were loading are newer, and replace
    // them.
    const { picked } = groups.get();
    // Leaves out photos that the user picked in an earlier run of the app: they were temporary
    // files, which the phone has deleted. Their groups show the picture from their record.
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

  function setGroupAvatar(group: string, picture?: AvatarRef | null): void {
    const { picked, pickedOver } = groups.get();
    change({
      picked: new Map(picked).set(group, picture || null),
      pickedOver: new Map(pickedOver).set(group, getAvatarRef(group)),
    });
    store();
  }

  return {
    subscribe: groups.subscribe,
    getAvatarRef,
    getLocalAvatar,

    /**
     * Begins to load the stored pictures of an identity's groups, and returns at once. An empty DID
     * unloads them.
     */
    loadGroupAvatarsForDid,

    setGroupAvatarRef(group: string, ref?: AvatarRef | null): void {
      const next = ref || null;
      if (next === getAvatarRef(group)) return;
      change({ refs: new Map(groups.get().refs).set(group, next) });
    },

    setGroupAvatar,

    /** Call this if the picture couldn't be uploaded. The group shows its former one again. */
    dropPick(group: string, picture: AvatarRef): void {
      // Forgets the picture that wasn't uploaded, unless the user has picked another one meanwhile.
      if (getLocalAvatar(group) === picture) setGroupAvatar(group, null);
    },

    /**
     * Whether the picture that the user has picked on this device is newer than `displayed`, which
     * is from the group's record.
     */
    isPickNewest(group: string, displayed: AvatarRef | null): boolean {
      const over = groups.get().pickedOver.get(group);
      const ref = getAvatarRef(group);
      const isOutdated = ref !== null && ref !== over && ref === displayed;
      return over !== undefined && getLocalAvatar(group) !== null && !isOutdated;
    },

    /**
     * Call this when the group's record contains the picture that the user has picked, or a newer
     * one. From now on, the group shows the picture from its record.
     */
    settlePick(group: string): void {
      const pickedOver = new Map(groups.get().pickedOver);
      if (pickedOver.delete(group)) change({ pickedOver });
    },

    /**
     * Deletes the stored pictures of an identity's groups, because it is removed from this device.
     */
    clearGroupAvatarsForDid(body: DidHex): void {
      storing(() => kvRemove(keyOf(body))).catch(() => {});
      if (body === owner) loadGroupAvatarsForDid('');
    },
  };
}

const keyOf = (body: DidHex): string => `group-avatars.${body}`;
