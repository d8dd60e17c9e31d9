import { networkInterfaces } from 'node:os';

const LOOPBACK = '127.0.0.1';

const interfaces = () =>
  Object.values(networkInterfaces()).flatMap((addresses = []) =>
    addresses.filter(({ family }) => family === 'IPv4'),
  );

/** All addresses of this machine. */
export const ownAddresses = (): string[] => interfaces().map(({ address }) => address);

/**
 * The address at which the client of this offer can reach the media rooms. Firefox connects to no
 * loopback address, so it gets the machine's own one in its network. What is sent there from the
 * same machine never leaves it.
 */
export function hostFor(offer: string): string {
  const isFirefox = /^o=mozilla/m.test(offer);
  const own = isFirefox && interfaces().find(({ internal }) => !internal)?.address;
  return own || LOOPBACK;
}
