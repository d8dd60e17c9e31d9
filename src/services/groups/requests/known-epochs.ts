// The newest key epoch of each group that this phone has heard of. After a removal it has no key
// for it at first.

/** What each group's store has said last. */
const storeEpochs = new Map<string, number>();
/** The newest epoch in messages that the group's owner has signed. */
const ownersEpochs = new Map<string, number>();

/** To be called with each answer of a store that contains the group's epoch. */
export const noteStoreEpoch = (groupId: string, epoch: number): void =>
  void storeEpochs.set(groupId, epoch);

/** A store that hides a removal can't take back what the owner has signed. */
export const noteOwnersEpoch = (groupId: string, epoch: number): void =>
  void ownersEpochs.set(groupId, Math.max(epoch, ownersEpochs.get(groupId) ?? 0));

/** 0 if nobody has named an epoch since the start of the app. */
export const knownEpoch = (groupId: string): number =>
  Math.max(storeEpochs.get(groupId) ?? 0, ownersEpochs.get(groupId) ?? 0);
