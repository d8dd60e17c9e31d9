import { LOCAL_NETWORK } from '@/core/build-config';

const THIS_MACHINE = /^(127\.0\.0\.1|localhost|\[::1\])$/;

/**
 * Media servers name their own addresses, and peers pass them on. Only TLS will do, or else this
 * very machine, while it plays all the servers.
 */
export const isSafeAddress = ({ protocol, hostname }: URL, scheme: 'https' | 'wss'): boolean =>
  protocol === `${scheme}:` ||
  (LOCAL_NETWORK && protocol === `${scheme.slice(0, -1)}:` && THIS_MACHINE.test(hostname));

/** An address that says nothing but where the server is. */
export const isBareAddress = ({ username, password, search, hash }: URL): boolean =>
  !username && !password && !search && !hash;
