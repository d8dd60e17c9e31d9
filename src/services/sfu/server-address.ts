import { LOCAL_NETWORK } from '@/core/build-config';

const THIS_MACHINE = /^(127\.0\.0\.1|localhost|\[::1\])$/;

/**
 * Whether an address of a media server may be used. Addresses come from the servers and from other
 * people, so only those with an encrypted connection are accepted. Builds for the local test
 * network also accept this device.
 */
export const isSafeAddress = ({ protocol, hostname }: URL, scheme: 'https' | 'wss'): boolean =>
  protocol === `${scheme}:` ||
  (LOCAL_NETWORK && protocol === `${scheme.slice(0, -1)}:` && THIS_MACHINE.test(hostname));

/** Whether the address contains no user name, query or fragment. */
export const isBareAddress = ({ username, password, search, hash }: URL): boolean =>
  !username && !password && !search && !hash;
