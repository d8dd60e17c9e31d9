import { bodyOf, type Did } from '@/lib/did';
import { CodedError, logFailure } from '@/lib/errors';
import { openRemark, sealRemark } from '@/services/crypto/remark';
import { isStaleVersion } from '@/services/http/refusals';
import { b64ToHex, hexToB64 } from '@/services/store/bytes';
import { toConvPref } from './conv-prefs/conv-pref-merge';
import { defaultPref } from './conv-prefs/conv-pref-model';
import type * as requests from './conv-prefs/conv-pref-requests';
import type { ConvPref } from './conv-prefs/conv-pref-requests';

interface GroupDescriptionPorts extends Pick<typeof requests, 'getConvPref' | 'putConvPref'> {
  loadRemarkPdk(did: Did): Promise<Uint8Array | null>;
  serverTimeNow(): number;
  /** Tells the user's other devices that the user's note about a group has changed. */
  notifyPrefCommitted(owner: Did): Promise<unknown>;
}

/**
 * Stores the user's private note about a group. It is encrypted, and part of the settings of the
 * group's conversation.
 */
export function createGroupDescriptionRemote(ports: GroupDescriptionPorts) {
  async function keyOf(owner: Did): Promise<Uint8Array> {
    const key = await ports.loadRemarkPdk(owner);
    if (!key) throw new CodedError('ERR_REMARK_KEY_UNAVAILABLE');
    return key;
  }

  const seal = async (owner: Did, sessionId: string, text: string): Promise<string> =>
    text && hexToB64(sealRemark(await keyOf(owner), text, contextOf(owner, sessionId)));

  const read = async (owner: Did, sessionId: string): Promise<ConvPref | undefined> =>
    (await ports.getConvPref(sessionId, owner)).pref;

  return {
    read,

    async open(
      owner: Did,
      { sessionAddr, encryptedGroupDescription: sealed }: ConvPref,
    ): Promise<string> {
      if (!sealed) return '';
      return openRemark(await keyOf(owner), b64ToHex(sealed), contextOf(owner, sessionAddr));
    },

    /**
     * Changes the user's note about a group in the conversation's settings, and leaves the other
     * settings. Resolves to their new version.
     */
    async write(
      owner: Did,
      sessionId: string,
      text: string,
      held: ConvPref | undefined,
      isCurrent: () => boolean,
    ): Promise<number> {
      const encryptedGroupDescription = await seal(owner, sessionId, text);
      let before = held ?? emptyPref(sessionId);
      for (let isLast = false; ; isLast = true) {
        if (!isCurrent()) throw new CodedError('ERR_STALE_SESSION');
        const version = before.version + 1;
        const updatedAt = ports.serverTimeNow();
        try {
          await ports.putConvPref(
            { ...before, encryptedGroupDescription, version, updatedAt },
            owner,
          );
          ports
            .notifyPrefCommitted(owner)
            .catch(logFailure('[group-note] account sync notice failed'));
          return version;
        } catch (error) {
          if (isLast || !isStaleVersion(error)) throw error;
          before = (await read(owner, sessionId)) ?? emptyPref(sessionId);
        }
      }
    },
  };
}

/**
 * This text is part of the encryption, so that a server can't pass the user's note about one group
 * off as a note about another.
 */
const contextOf = (owner: Did, sessionId: string): string =>
  `quenda:group-description:v1:${bodyOf(owner)}:${sessionId}`;

const emptyPref = (sessionId: string): ConvPref => toConvPref(defaultPref(sessionId));
