import { utf8ToBytes } from '@noble/hashes/utils.js';
import { useEffect, useEffectEvent, useState } from 'react';
import { canonicalDid } from '@/lib/did';
import { logFailure, messageOf } from '@/lib/errors';
import { createWakuDiagnostics } from '@/services/relay/waku-diagnostics';

/**
 * The sender and receiver of the test message: a DID that belongs to nobody, so the message
 * disturbs no user.
 */
const CHECK_DID = canonicalDid('00000000000000000000000000c4ec4e');
const STACK_LINES = 8;

/**
 * Tests the connection to a relay: connects, subscribes, and sends a message to itself, which has
 * to come back.
 */
export function useRelayCheck() {
  const [check] = useState(() => createWakuDiagnostics(CHECK_DID));
  const [status, setStatus] = useState<string>(check.state);
  const [lines, setLines] = useState<readonly string[]>([]);

  function log(text: string): void {
    console.log('[waku-check]', text);
    const time = new Date().toISOString().slice(11, 19);
    setLines((known) => [...known, `${time} ${text}`]);
  }

  const steps = {
    connect: () => {
      log('connecting…');
      return check.connect().then(
        () => {
          setStatus(check.state);
          log('✓ connected');
        },
        (error) => {
          setStatus('closed');
          log(`✗ connect: ${messageOf(error)}`);
          for (const line of stackOf(error)) log(`  @ ${line}`);
        },
      );
    },
    async subscribe(): Promise<void> {
      log(`subscribe ${check.topics.subscribe}`);
      try {
        const { delivering } = check.subscribe((payload) => log(`★ recv ${payload.length}B`));
        log('✓ subscribe 已发起');
        await delivering;
      } catch (error) {
        log(`✗ subscribe: ${messageOf(error)}`);
      }
    },
    send: () => {
      log(`publish ${check.topics.publish}`);
      return check.send(utf8ToBytes(`hello-device-${Date.now()}`)).then(
        () => log('✓ published'),
        (error) => log(`✗ publish: ${messageOf(error)}`),
      );
    },
    async disconnect(): Promise<void> {
      await check.disconnect();
      setStatus('closed');
      log('disconnected');
    },
  };

  const runAll = useEffectEvent(async () => {
    log('=== auto-run begin ===');
    await steps.connect();
    if (check.state === 'connected') {
      await steps.subscribe();
      await steps.send();
    }
    log('=== auto-run end ===');
  });
  useEffect(() => {
    void runAll();
    return () => void check.disconnect().catch(logFailure('[waku-check] disconnect:'));
  }, [check]);

  return { status, lines, steps };
}

const stackOf = (error: unknown): string[] =>
  String((error as Error | undefined)?.stack ?? '')
    .split('\n')
    .slice(0, STACK_LINES)
    .map((line) => line.trim())
    .filter(Boolean);
