import { serverTimeNow } from '@/core/server-clock';
import { canonicalDid, type Did } from '@/lib/did';
import { logFailure, nothingIfDamaged } from '@/lib/errors';
import { type CallGatePorts, callGateVerdict } from '@/services/call/call-gate';
import { hangupTrace } from '@/services/call/call-timing';
import type { CallRuntimeHost } from '@/services/call/device-store/call-store-types';
import { createBoundedSet } from '@/services/call/manager/bounded-set';
import type { CallEndRecord } from '@/services/call/manager/call-manager-types';
import type { WriteCallRecord } from '@/services/call-media/call-record-writer';
import type { TerminalObservation } from '@/services/chat/call-terminal';
import type { CallTerminal, Snapshot } from '@/services/wire/gen/signal-v1-meeting';
import { createCallTerminalRecovery } from './call-terminal-recovery';
import { createRecoveryJoin, type RecoveryJoinPorts } from './recovery-join';

const FLUSH_MS = 5000;

type CallSignalEvent = Parameters<CallRuntimeHost['onSignal']>[0];

interface CallRecoveryRuntimePorts extends CallGatePorts, RecoveryJoinPorts {
  storage: {
    kvGet(key: string): Promise<unknown>;
    kvSet(key: string, value: unknown): Promise<void>;
  };
  /**
   * The 1:1 meetings that this device takes part in. They call `listener` when their state changes.
   */
  meetings: {
    subscribe(listener: (meetingId: string, snapshot?: Snapshot) => void): () => void;
  };
  ingress: { noteMeetingEnded(account: Did, meetingId: string): Promise<unknown> };
  /** Sends to the peer, over the relay, how a call ended. */
  calls: { terminal(peer: Did, terminal: CallTerminal): Promise<number> };
  host: Pick<CallRuntimeHost, 'noteCallResult' | 'onSignal'>;
  writeCallRecord: WriteCallRecord;
}

/** Records how each 1:1 call ended, even if the app was killed during the call. */
export function createCallRecoveryRuntime(ports: CallRecoveryRuntimePorts) {
  const { storage, meetings, ingress, calls, contacts, privacyPrefs, host } = ports;
  const { self } = ports.identity;
  const key = `call.recovery.v1:${self.did}`;
  const join = createRecoveryJoin(ports);
  let flushTimer: ReturnType<typeof setInterval> | undefined;
  let isStopped = false;
  /**
   * Meeting ids of calls that the peer can't have made up, because another device of this user has
   * sent a signal about them.
   */
  const ownMeetings = createBoundedSet();

  const recovery = createCallTerminalRecovery({
    selfDid: self.did,
    now: serverTimeNow,
    load: () => storage.kvGet(key).catch(nothingIfDamaged),
    save: (entries) => storage.kvSet(key, entries),
    ended: (meetingId) => ingress.noteMeetingEnded(self.did, meetingId),
    record: writeObserved,
    send: calls.terminal,
    recover: join.recover,
    trusts(caller) {
      checkLoaded();
      return contacts.isContact(caller) && !contacts.isBlocked(caller);
    },
  });

  function checkLoaded(): void {
    if (!contacts.contactsLoadedFor(self.did) || !privacyPrefs.privacyPrefsLoadedFor(self.did)) {
      throw new Error('call record privacy context not loaded');
    }
  }

  /**
   * Writes a call to the chat history. An incoming call is written only if the peer may call the
   * user. An outgoing call whose end the peer reports is written unless the peer is blocked. So
   * blocked people can't fill the chat history.
   */
  async function writeObserved(
    record: CallEndRecord,
    observation: TerminalObservation,
  ): Promise<void> {
    const isHearsay = record.direction === 'incoming' || observation.origin === 'peer';
    if (isStopped || (isHearsay && !isCredible(record))) return;
    await ports.writeCallRecord(record, observation, self.did);
  }

  function isCredible({ peerDid: peer, direction, ts }: CallEndRecord): boolean {
    checkLoaded();
    const { whoCanCall, callAllowlist } = privacyPrefs.getPrivacyPrefsSnapshot();
    const verdict = callGateVerdict({
      blocked: contacts.isBlocked(peer, ts),
      isContact: contacts.isContact(peer),
      // The user may call people who couldn't call back because of `whoCanCall`, but not blocked
      // people.
      scope: direction === 'outgoing' ? 'anyone' : whoCanCall,
      allowlist: callAllowlist,
      callerDid: peer,
    });
    return verdict === 'allowed';
  }

  const flushRecovery = (): void =>
    void recovery.flush().catch(logFailure('[call] recovery flush failed'));

  async function writeOwn(record: CallEndRecord): Promise<void> {
    const trace = hangupTrace(record.meetingId, 'record');
    trace('start');
    try {
      await ports.writeCallRecord(record, undefined, self.did);
      trace('done');
    } catch (error) {
      trace('failed');
      logFailure('[call-runtime] 写通话记录失败:')(error);
    }
  }

  return {
    recovery,
    flushRecovery,

    /**
     * Notes the end of a call when its meeting reports it. Returns the function that ends this
     * watch.
     */
    watchSnapshots(): () => void {
      flushTimer = setInterval(flushRecovery, FLUSH_MS);
      return meetings.subscribe((meetingId, snapshot) => {
        if (!snapshot) return;
        const failed = logFailure('[call] snapshot recovery persistence failed', { meetingId });
        recovery.snapshot(meetingId, snapshot).then(flushRecovery).catch(failed);
      });
    },

    /**
     * Remembers that another device of this user has mentioned the call, which proves that the peer
     * hasn't made it up.
     */
    noteOwnSignal: ({ signal }: CallSignalEvent): void => ownMeetings.add(signal.meetingId),

    /**
     * Handles a report of how a call ended, from the peer or another device of this user. Ignores
     * it if it isn't credible.
     */
    async receiveTerminal(event: CallSignalEvent): Promise<void> {
      const { peerDid, signal, notificationRef } = event;
      const { terminal, meetingId } = signal;
      if (!terminal) return;
      const isAccepted = await recovery.receive(canonicalDid(peerDid), terminal, {
        notificationRef,
        isKnownToOwnDevice: ownMeetings.has(meetingId),
      });
      if (!isAccepted || isStopped) return;
      await host.onSignal(event);
      flushRecovery();
    },

    /**
     * Called when a call on this device has ended. Adds it to the chat, and makes sure that the
     * peer learns how it ended.
     */
    onRecord(record: CallEndRecord): void {
      const { meetingId, result } = record;
      recovery
        .local(record)
        .then(flushRecovery)
        .catch(logFailure('[call] record recovery persistence failed', { meetingId }));
      ingress
        .noteMeetingEnded(self.did, meetingId)
        .catch(logFailure('[call] terminal ingress persistence failed'));
      host.noteCallResult(result);
      void writeOwn(record);
    },

    stop(): void {
      isStopped = true;
      clearInterval(flushTimer);
      recovery.stop();
      join.stop();
    },
  };
}
