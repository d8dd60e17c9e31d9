import type * as Phones from './permissions';

/** In Node no user can refuse, so everything is allowed. */
export const getPermission: typeof Phones.getPermission = async () => ({
  granted: true,
  canAskAgain: true,
  status: 'granted',
});

export const requestPermission: typeof Phones.requestPermission = getPermission;

export const requestHeadsets: typeof Phones.requestHeadsets = async () => {};
