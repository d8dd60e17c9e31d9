import type { MmsDistributor } from '@/services/conference/keys/mms-distributor';

/** Sets the room's media keys. Fails without keys, because nothing may be sent unencrypted. */
export const mediaKeyReinjector =
  ({ reinjectCurrent }: Pick<MmsDistributor, 'reinjectCurrent'>) =>
  async (): Promise<void> => {
    if (!(await reinjectCurrent())) throw new Error('conference keys unavailable');
  };
