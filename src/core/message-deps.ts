import type { DiagLevel, DiagOptions } from '@/diagnostics/create-push-diag-log';
import type { Did } from '@/lib/did';
import type { DeviceSession } from '@/services/e2ee/create-device-session';
import type { PublicKeySnapshot } from '@/services/e2ee/create-key-diagnostics';
import type { Journal } from '@/services/relay/inbound/journal/open-journal';
import { AppCoreError } from './app-core-error';

/** What the message services use from the rest of the app. */
export interface MessageDeps {
  kv: {
    get(key: string): Promise<unknown>;
    set(key: string, value: unknown): Promise<void>;
    remove(key: string): Promise<void>;
    keysWithPrefix(prefix: string): Promise<string[]>;
    removeMany(keys: string[]): Promise<void>;
  };
  secure: {
    get(key: string): Promise<string | null>;
    set(key: string, text: string): Promise<void>;
    remove(key: string): Promise<void>;
  };
  /** Returns the base addresses of the relays, in the order of the build's settings. */
  relays: { restUrls(): Promise<string[]> };
  deviceSession: {
    loadDeviceSession(): Promise<DeviceSession | null>;
    subscribeDeviceSessionSaved(listener: (session: DeviceSession) => void): () => void;
  };
  /** The journal of received messages. Null while the identity's database isn't open. */
  pendingInbound: {
    open(
      did: Did,
    ): Promise<Pick<
      Journal,
      'listByDevice' | 'read' | 'notePendingFailure' | 'journalBatch'
    > | null>;
  };

  boostPeer?(peer: Did, durationMs?: number): void;
  diag?(stage: string, level: DiagLevel, message: string, options?: DiagOptions): void;
  diagFlush?(): Promise<void>;
  keyDiagnostic?(event: string, keys: PublicKeySnapshot): void;
}

const deps: Partial<MessageDeps> = {};

/** Adds or replaces ports. Tests register their own here. */
export function configureMessageDeps(ports: Partial<MessageDeps>): void {
  Object.assign(deps, ports);
}

// Call these functions at each use, and never while a module loads, because the ports are
// registered later.
export const chatKv = () => required('kv');
export const chatSecure = () => required('secure');
export const chatRelays = () => required('relays');
export const chatDeviceSession = () => required('deviceSession');
export const chatPendingInbound = () => required('pendingInbound');

/** Gives this peer's database tasks priority for a while. */
export function chatBoostPeer(peer: Did, durationMs?: number): void {
  deps.boostPeer?.(peer, durationMs);
}

/**
 * Writes to the diagnostics log. Does nothing without a diagnostics port, so that messages don't
 * depend on it.
 */
export function chatDiag(
  stage: string,
  level: DiagLevel,
  message: string,
  options?: DiagOptions,
): void {
  try {
    deps.diag?.(stage, level, message, options);
  } catch (error) {
    console.warn('[app-core] chatDiag 抛错,已忽略', stage, error);
  }
}

export async function chatDiagFlush(): Promise<void> {
  await deps.diagFlush?.();
}

export function chatKeyDiagnostic(event: string, keys: PublicKeySnapshot): void {
  deps.keyDiagnostic?.(event, keys);
}

function required<Name extends keyof MessageDeps>(name: Name): NonNullable<MessageDeps[Name]> {
  const port = deps[name];
  if (port) return port;
  throw new AppCoreError(
    'ERR_CORE_PORT_MISSING',
    `消息域依赖 ${name} 未装配;检查应用是否加载了 message-wiring(或测试里是否调用了 configureMessageDeps)`,
  );
}
