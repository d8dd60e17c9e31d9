import { networkInterfaces } from 'node:os';

const LOOPBACK = '127.0.0.1';

const ownAddresses = () =>
  Object.values(networkInterfaces()).flatMap((addresses = []) =>
    addresses.filter(({ family }) => family === 'IPv4'),
  );

/**
 * The address at which the client of this offer can reach the media rooms. Firefox connects to no
 * loopback address, so it gets the machine's own one in its network. What is sent there from the
 * same machine never leaves it.
 */
export function hostFor(offer: string): string {
  const isFirefox = /^o=mozilla/m.test(offer);
  const own = isFirefox && ownAddresses().find(({ internal }) => !internal)?.address;
  return own || LOOPBACK;
}

export const isThisMachine = (host: string): boolean =>
  ownAddresses().some(({ address }) => address === host);
