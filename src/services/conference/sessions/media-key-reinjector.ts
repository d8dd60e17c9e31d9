import type { MmsDistributor } from '@/services/conference/keys/mms-distributor';

/** Gives a room the keys of its meeting, or fails: nobody may send without them. */
export const mediaKeyReinjector =
  ({ reinjectCurrent }: Pick<MmsDistributor, 'reinjectCurrent'>) =>
  async (): Promise<void> => {
    if (!(await reinjectCurrent())) throw new Error('conference keys unavailable');
  };
