import { serverTimeNow } from '@/core/server-clock';
import { bodyOf, canonicalDid, type DidHex } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { encodeReceipt } from '@/services/chat/codecs/payloads';
import { readSession, retireSession } from '@/services/e2ee/ratchet-store';
import { resetInboundGateKey } from '@/services/relay/inbound/gate/inbound-gate';
import type { OwedMessages } from '@/services/relay/inbound/journal/owed-messages';
import { rehandshakeNow } from '@/services/relay/inbound/protocol-policy';
import { type PeerDeviceAddress, peerDeviceAddress } from '@/services/relay/inbound/relay-envelope';
import type { RunningAccount } from '@/services/relay/lifecycle/running-account';
import type { SendPlaintext } from '@/services/relay/plaintext-sender';
import { withSessionLock } from '@/services/relay/session-lock';
import { MSG_TYPE } from '@/services/wire/message-types';

const REHANDSHAKE_MS = 30_000;

export interface SessionResetPorts {
  account: Pick<RunningAccount, 'session' | 'sameAccount'>;
  owed: Pick<OwedMessages, 'showOwedAsUnreceivable'>;
  sendPlaintext: SendPlaintext;
}

/** Replaces a broken session with a new one, on both sides. */
export function createSessionReset({ account, owed, sendPlaintext }: SessionResetPorts) {
  const rehandshakeAt = new Map<PeerDeviceAddress, number>();
  /** How often the sessions with a device were given up since its last message was decrypted. */
  const escapeRounds = new Map<PeerDeviceAddress, number>();

  /**
   * Sends an empty receipt to all devices of the peer, unless one was sent shortly before. If there
   * is no session with `deviceHex` any more, this begins a new one. The peer doesn't see the
   * receipt.
   */
  async function rehandshake(peer: DidHex, deviceHex: string, round = 1): Promise<void> {
    const session = account.session();
    if (!session) return;
    const address = peerDeviceAddress(peer, deviceHex);
    const isFirst = peerDeviceAddress(bodyOf(session.did), session.deviceId) < address;
    const { state } = await readSession(peer, deviceHex);
    if (!rehandshakeNow(state, isFirst, round)) return;
    const now = serverTimeNow();
    if (now - (rehandshakeAt.get(address) ?? Number.NEGATIVE_INFINITY) < REHANDSHAKE_MS) return;
    rehandshakeAt.set(address, now);

    try {
      await sendPlaintext(canonicalDid(peer), encodeReceipt([]), {
        messageType: MSG_TYPE.DELIVERED,
        allowHandshake: true,
      });
      const why = isFirst ? 'DID较小方主动' : `DID较大方打破死等(第${round}轮)`;
      const device = [peer.slice(0, 8), '/', deviceHex.slice(0, 8)];
      console.log('[relay-service] ↺ 已向', ...device, '主动重握手(隐形 HELLO)·', why);
    } catch (error) {
      logFailure('[relay-service] 主动重握手失败(忽略):')(error);
    }
  }

  /**
   * Retires a broken session and begins a new one. The messages that it couldn't decrypt stay in
   * the journal.
   */
  async function condemn(peer: DidHex, deviceHex: string, reason: string): Promise<void> {
    const session = account.session();
    if (!session) return;
    const device = [peer.slice(0, 8), '/', deviceHex.slice(0, 8)];
    try {
      const isRetired = await withSessionLock(
        async () => {
          if (!account.sameAccount(session)) return false;
          await retireSession(peer, deviceHex, serverTimeNow());
          resetInboundGateKey(peer, deviceHex);
          return true;
        },
        { ikPub: session.ikPub },
      );
      if (!isRetired) return;
    } catch (error) {
      const text = '[relay-service] 会话判死但归档失败,本轮不重建(下次再判):';
      return console.warn(text, ...device, messageOf(error));
    }
    await owed.showOwedAsUnreceivable(peer, deviceHex);
    const address = peerDeviceAddress(peer, deviceHex);
    const round = (escapeRounds.get(address) ?? 0) + 1;
    escapeRounds.set(address, round);
    const verdict = ['会话判死(', reason, `,第${round}轮)→ 重建会话 + 主动重握手;欠账保留`];
    console.warn('[relay-service] ⚠️ 与', ...device, ...verdict);
    rehandshake(peer, deviceHex, round).catch(logFailure('[relay-service] 主动重握手中止:'));
  }

  return { rehandshakeAt, escapeRounds, rehandshake, condemn };
}
