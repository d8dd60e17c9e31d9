import { hexToBytes } from '@noble/hashes/utils.js';
import type { MessageOrder } from '@/services/chat/chat-records';
import type { DeviceSession } from '@/services/e2ee/device-record';
import { wireToGroupMessage } from '@/services/groups/wire/group-wire-message';
import { groupAddr } from '@/services/relay/addresses';
import { pullGroupPage } from '@/services/relay/groups/inbound/group-pages';
import {
  findMissingIn,
  missingFrom,
  type ReadStore,
  withoutDeleted,
} from '@/services/relay/sync/missing-messages';
import { resolveStoreForGroup } from '@/services/store/store-route';
import type { StoredMessage } from '@/services/store/stored-messages';
import { decodeGroupBundle, decodePrivacyGroupMessage } from '@/services/wire/relay-codec';

/**
 * How many pages of a group's store are searched for a single message, beginning at the time when
 * it was written. Only messages that were sent late lie further on.
 */
const FEW_PAGES = 4;

/**
 * Returns those of the given texts that the group's store has refused. Texts from before the
 * store's oldest message aren't returned, because the store may have had and deleted them.
 */
export async function findRefused<Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
): Promise<Text[]> {
  const readStore = groupStoreReader(session, groupId);
  return withoutDeleted(readStore, await findMissingIn(readStore, texts));
}

/**
 * Whether the store has this group message. With `keyEpoch`, a copy that is encrypted with an older
 * key doesn't count, because newcomers can't read it. Can be wrongly false if the message reached
 * the store long after it was written. Fails if the store doesn't answer.
 */
export async function isStored(
  session: DeviceSession,
  groupId: string,
  text: MessageOrder,
  keyEpoch = 0,
): Promise<boolean> {
  const readStore = groupStoreReader(session, groupId);
  const readNewer: ReadStore = async (cursor) => {
    const reply = await readStore(cursor);
    return { ...reply, messages: reply.messages?.filter((each) => keyEpochOf(each) >= keyEpoch) };
  };
  const { names } = await missingFrom(keyEpoch > 0 ? readNewer : readStore, [text], FEW_PAGES);
  return names.size === 0;
}

/**
 * Returns those of `texts` that the group's store certainly has. Fails if the store doesn't answer.
 * Each text is looked for on its own, because weeks of other messages can lie between two of them.
 */
export async function findStored<Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
): Promise<Text[]> {
  const stored: Text[] = [];
  for (const text of texts) if (await isStored(session, groupId, text)) stored.push(text);
  return stored;
}

/**
 * Finds those of `texts` that the server which stores the group doesn't have. Fails if its answer
 * is incomplete.
 */
export const findMissing = <Text extends MessageOrder>(
  session: DeviceSession,
  groupId: string,
  texts: readonly Text[],
): Promise<Text[]> => findMissingIn(groupStoreReader(session, groupId), texts);

/** Returns the function that reads what the group's store has, page by page. */
export function groupStoreReader(session: DeviceSession, groupId: string): ReadStore {
  const address = groupAddr(hexToBytes(groupId));
  let store: Promise<string> | undefined;
  return async (cursor) => {
    store ??= resolveStoreForGroup(address);
    return pullGroupPage(session, await store, address, cursor);
  };
}

/** The epoch of the key with which a stored message is encrypted. 0 if the message is damaged. */
function keyEpochOf(stored: StoredMessage): number {
  try {
    const { sender, messageContent } = wireToGroupMessage(stored);
    // Messages of private groups name no sender.
    const decode = sender.length > 0 ? decodeGroupBundle : decodePrivacyGroupMessage;
    return decode(messageContent).keyEpoch;
  } catch {
    return 0;
  }
}
