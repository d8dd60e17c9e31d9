import { trace } from '@/diagnostics/app-log';

/**
 * What the log tells about a group's keys:
 *
 *     asked ....... this device has asked members for a key
 *     sent ........ it has sent a key to members
 *     given ....... it has received a key from the owner, a member or another device of the user
 *     made ........ it has made a new key, for example after a removal
 *     replaced .... a key turned out to be false, and the right one has taken its place
 *     held ........ texts wait for the keys of these epochs, or for none any more
 *     refused ..... texts were left out because of what the store says about their senders or keys
 */
type KeyEvent = 'asked' | 'sent' | 'given' | 'made' | 'replaced' | 'held' | 'refused';

/** The groups in the order of their first events. */
const groups: string[] = [];

/**
 * Logs an event, also in production. There the log goes to a server under the user's name, so it
 * must not show which people share a group: it only counts the groups of this device.
 */
export function traceKey(event: KeyEvent, groupId: string, fields: object = {}): void {
  if (!groups.includes(groupId)) groups.push(groupId);
  const conv = groupId.slice(0, 8);
  trace(`gk.${event}`, { group: groups.indexOf(groupId) + 1, conv, ...fields });
}
