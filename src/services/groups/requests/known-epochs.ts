// The newest key epoch of each group that this phone has heard of. It may not have that epoch's key
// yet, for example after a member was removed.

/** Each group's epoch, as last named by the server that stores the group. */
const storeEpochs = new Map<string, number>();
/** For each group, the highest epoch that the server storing it has named. */
const highestEpochs = new Map<string, number>();
/** The newest epoch in messages of the group's owner that this phone had no key for. */
const ownersEpochs = new Map<string, number>();

/** Notes the group's present epoch, as its store has named it when asked about the group. */
export function noteStoreEpoch(groupId: string, epoch: number): void {
  storeEpochs.set(groupId, epoch);
  highestEpochs.set(groupId, Math.max(epoch, highestEpochs.get(groupId) ?? 0));
}

/**
 * Notes an epoch that the group's owner has signed. It stays known even if the store names an older
 * one in order to hide the removal of a member.
 */
export const noteOwnersEpoch = (groupId: string, epoch: number): void =>
  void ownersEpochs.set(groupId, Math.max(epoch, ownersEpochs.get(groupId) ?? 0));

/**
 * The group's newest epoch, as named by its store's last answer or by its owner. 0 if none was
 * noted since the start of the app.
 */
export const knownEpoch = (groupId: string): number =>
  Math.max(storeEpochs.get(groupId) ?? 0, ownersEpochs.get(groupId) ?? 0);

/**
 * The highest epoch that the group's store or owner has named since the start of the app. Unlike
 * `knownEpoch`, it never falls, even if the store lies about the epoch or an old answer arrives
 * late.
 */
export const highestEpoch = (groupId: string): number =>
  Math.max(highestEpochs.get(groupId) ?? 0, knownEpoch(groupId));
