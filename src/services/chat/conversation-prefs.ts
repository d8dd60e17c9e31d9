import type { MessageState } from '@/core/message-state';
import { bodyOf, type Did } from '@/lib/did';
import { logFailure } from '@/lib/errors';
import type { ConversationPref } from '@/services/account/conv-prefs/conv-pref-model';
import type { createConvPrefsStore } from '@/services/account/conv-prefs/conv-prefs-store';
import { planMuteMigration } from '@/services/account/conv-prefs/mute-migration';
import { conversationById } from '@/services/chat/messages/in-memory';
import type { AccountDb } from '@/state/db/create-account-db';
import { kvGet, kvSet } from '@/state/persist';
import type { ChatDao } from './chat-dao';
import type { Conversation } from './chat-records';
import { ownTextOf } from './codecs/own-text';
import { withUnread } from './unread';

type ConvPrefs = ReturnType<typeof createConvPrefsStore>;

interface GroupMute {
  groupId: string;
  muted?: boolean;
}

export interface ConversationPrefsPorts extends Pick<ChatDao, 'setConversationMutedRow'> {
  prefs: Pick<
    ConvPrefs,
    | 'getPref'
    | 'setMuted'
    | 'isConvMuted'
    | 'reviveConversation'
    | 'advanceReadWatermark'
    | 'clearDraft'
    | 'loadConvPrefsForDid'
    | 'syncConvPrefs'
  >;
  /** The identity's database, or null while it can't be written. */
  persistable(): AccountDb | null;
  allMyGroups(): readonly GroupMute[];
}

interface Sessions {
  sessionIdOf(conversation: Conversation): string | null;
  isBeingRemoved(sessionId: string): boolean;
}

/**
 * The settings that an identity's devices share about its conversations: whether their
 * notifications are muted, and how far each was read.
 */
export function createConversationPrefs(
  state: MessageState,
  ports: ConversationPrefsPorts,
  { sessionIdOf, isBeingRemoved }: Sessions,
) {
  let loaded: Promise<unknown> = Promise.resolve();

  const sessionOf = (id: string): string | null => {
    const conversation = conversationById(state, id);
    return conversation ? sessionIdOf(conversation) : null;
  };

  /** Takes over the read position if another device has read further. */
  function adopt({ sessionId, readWatermark }: ConversationPref): void {
    const conversation = state.conversations.find((entry) => sessionIdOf(entry) === sessionId);
    if (!conversation || readWatermark <= (conversation.lastReadTs ?? 0)) return;
    state.replace(conversation.id, (entry) => withUnread({ ...entry, lastReadTs: readWatermark }));
    state.persistConversation(conversation.id);
  }

  /**
   * Removes drafts that were already sent. Such a draft stays if the app is closed right after
   * sending.
   */
  function dropSentDrafts(): void {
    for (const conversation of state.conversations) {
      const sessionId = sessionIdOf(conversation);
      const draft = sessionId ? ports.prefs.getPref(sessionId).draft : undefined;
      if (!sessionId || !draft) continue;
      const isSent = conversation.messages.some(
        ({ fromMe, ts, text, originalText = ownTextOf(text) }) =>
          fromMe && ts >= draft.updatedAt && originalText.trim() === draft.text.trim(),
      );
      if (isSent) ports.prefs.clearDraft(sessionId);
    }
  }

  async function refreshAccountConvPrefs(did: Did): Promise<void> {
    // Changes from other devices are delivered only once, so the conversations must be loaded
    // before.
    await loaded;
    if (did !== state.ownerDid) return;
    await ports.prefs.syncConvPrefs((pref) => {
      if (did === state.ownerDid) adopt(pref);
    });
  }

  /**
   * Earlier versions of the app stored muted notifications and read positions only on this device.
   * Shares them with the user's other devices, but never unmutes a conversation or moves a position
   * back. If not all conversations and groups could be loaded, the next start does it again.
   */
  async function migrateLegacyPrefs(
    groups: readonly GroupMute[],
    isAllLoaded = true,
  ): Promise<void> {
    const did = state.ownerDid;
    if (!did) return;
    try {
      migrateWatermarks();
      // The old mutes are moved only once. Doing it again could mute a conversation that the user
      // has unmuted since.
      const key = `chat.mutes-moved.v1.${bodyOf(did)}`;
      if ((await kvGet(key)) || did !== state.ownerDid) return;
      migrateMutes(groups);
      if (isAllLoaded) await kvSet(key, '1');
    } catch (error) {
      logFailure('[chat] 静音归一失败(旧位仍在读侧兜底):')(error);
    }
  }

  function migrateMutes(groups: readonly GroupMute[]): void {
    const mutedGroups = new Set(groups.flatMap(({ groupId, muted }) => (muted ? [groupId] : [])));
    const entries = state.conversations.map((conversation) => ({
      sessionId: sessionIdOf(conversation),
      muted: conversation.muted || mutedGroups.has(conversation.groupId ?? ''),
    }));
    const { toMute, alreadyMuted } = planMuteMigration(entries, (id) =>
      ports.prefs.isConvMuted(id),
    );
    for (const sessionId of toMute) ports.prefs.setMuted(sessionId, true);
    if (toMute.length > 0) {
      console.log(`[chat] 静音归一:补静音 ${toMute.length} 个,已静音 ${alreadyMuted} 个`);
    }
  }

  function migrateWatermarks(): void {
    const raised = state.conversations.filter((conversation) => {
      const sessionId = sessionIdOf(conversation);
      if (!sessionId || !conversation.lastReadTs) return false;
      const before = ports.prefs.getPref(sessionId).readWatermark;
      ports.prefs.advanceReadWatermark(sessionId, conversation.lastReadTs);
      return ports.prefs.getPref(sessionId).readWatermark !== before;
    });
    if (raised.length > 0) console.log(`[chat] 已读水位归一:${raised.length} 个`);
  }

  return {
    refreshAccountConvPrefs,
    migrateLegacyPrefs,

    /**
     * Loads the preferences of an identity, and then applies what its other devices have changed.
     * `chats` and `groups` resolve when the identity's chats and groups are loaded. Never fails.
     */
    async afterAccountLoaded(
      did: Did,
      chats: Promise<unknown>,
      groups: Promise<unknown>,
    ): Promise<void> {
      let isAllLoaded = true;
      const noteMissing = (error: unknown) => {
        isAllLoaded = false;
        logFailure('[chat] 账号数据载入有失败,后续步骤仍继续:')(error);
      };
      const loads = [chats, groups, ports.prefs.loadConvPrefsForDid(did)];
      loaded = Promise.all(loads.map((load) => load.catch(noteMissing)));
      await loaded;
      if (did === state.ownerDid) dropSentDrafts();
      await refreshAccountConvPrefs(did);
      if (did === state.ownerDid) await migrateLegacyPrefs(ports.allMyGroups(), isAllLoaded);
    },

    setConversationMuted(id: string, muted: boolean, until?: number): void {
      const conversation = conversationById(state, id);
      const sessionId = sessionOf(id);
      if (!sessionId) {
        const { kind = 'direct', did, groupId } = conversation ?? {};
        console.warn(
          `[chat] 静音失败:算不出 sessionId(${id} kind=${kind} did=${did ? 'yes' : 'EMPTY'} groupId=${groupId ? 'yes' : 'EMPTY'} owner=${state.ownerDid ? 'yes' : 'NULL'})`,
        );
        return;
      }
      console.log(`[chat] 静音 ${muted ? 'ON' : 'OFF'} ${sessionId.slice(0, 8)}`);
      ports.prefs.setMuted(sessionId, muted, until);
      if (!conversation?.muted) return;

      state.replace(id, (entry) => ({ ...entry, muted: false }));
      const db = ports.persistable();
      if (db) ports.setConversationMutedRow(db, id, false).catch(logFailure('[chat] 写库失败:'));
    },

    /**
     * Shows a hidden conversation again, because something new was added to it. Does nothing while
     * the user is removing the conversation.
     */
    reviveConv(id: string): void {
      const sessionId = sessionOf(id);
      if (sessionId && !isBeingRemoved(sessionId)) ports.prefs.reviveConversation(sessionId);
    },

    reviveConvOnSend(id: string): void {
      const sessionId = sessionOf(id);
      if (sessionId) ports.prefs.reviveConversation(sessionId);
    },
  };
}
