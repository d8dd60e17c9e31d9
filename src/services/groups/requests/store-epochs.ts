/** The key epoch that each group's store has named last. */
const epochs = new Map<string, number>();

/** To be called with each answer of a store that contains the group's epoch. */
export const noteStoreEpoch = (groupId: string, epoch: number): void =>
  void epochs.set(groupId, epoch);

/** 0 if the store hasn't been asked since the start of the app. */
export const lastStoreEpoch = (groupId: string): number => epochs.get(groupId) ?? 0;
