import type { MmsDistributor } from '@/services/conference/keys/mms-distributor';

/**
 * Sets the media keys of the room. Fails if there are none, because nothing may be sent
 * unencrypted.
 */
export const mediaKeyReinjector =
  ({ reinjectCurrent }: Pick<MmsDistributor, 'reinjectCurrent'>) =>
  async (): Promise<void> => {
    if (!(await reinjectCurrent())) throw new Error('conference keys unavailable');
  };
