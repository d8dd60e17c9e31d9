// The newest key epoch of each group that this phone has heard of. It may not have that epoch's key
// yet, for example after a removal.

/** The epoch in the last answer of each group's store. */
const storeEpochs = new Map<string, number>();
/** The newest epoch in messages that the group's owner has signed. */
const ownersEpochs = new Map<string, number>();

/** Notes a group's epoch. To be called with each answer of a store that contains one. */
export const noteStoreEpoch = (groupId: string, epoch: number): void =>
  void storeEpochs.set(groupId, epoch);

/**
 * Notes an epoch that the group's owner has signed. A store that hides a removal can't take it
 * back.
 */
export const noteOwnersEpoch = (groupId: string, epoch: number): void =>
  void ownersEpochs.set(groupId, Math.max(epoch, ownersEpochs.get(groupId) ?? 0));

/** The group's newest known epoch. 0 if nobody has named one since the start of the app. */
export const knownEpoch = (groupId: string): number =>
  Math.max(storeEpochs.get(groupId) ?? 0, ownersEpochs.get(groupId) ?? 0);
