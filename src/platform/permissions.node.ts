import type * as Phones from './permissions';

/** Nobody is there who could refuse. */
export const getPermission: typeof Phones.getPermission = async () => ({
  granted: true,
  canAskAgain: true,
  status: 'granted',
});

export const requestPermission: typeof Phones.requestPermission = getPermission;

export const requestHeadsets: typeof Phones.requestHeadsets = async () => {};
