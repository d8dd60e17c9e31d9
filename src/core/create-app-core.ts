import { messageOf } from '@/lib/errors';
import { AppCoreError } from './app-core-error';
import { Lifecycle } from './lifecycle';
import { createMessageApi } from './message-api';
import { MessageState } from './message-state';
import { activate, coreLog, deactivate } from './runtime';

export interface AppCorePorts {
  account?: AccountContextPort;
  lifecycle?: AppLifecyclePort;
  config: CoreConfig;
  log: LogPort;
  translate?(text: string): string;
}

export interface AccountContextPort {
  currentDid(): string | null;
  /** Returns the function that ends the subscription. */
  onChange(listener: (did: string | null) => void): () => void;
}

export interface AppLifecyclePort {
  readonly state: string;
  onChange(listener: (state: string) => void): () => void;
}

export interface CoreConfig {
  readonly proverBaseUrl: string;
  readonly nameBaseUrl: string;
  readonly thresholdSrvName: string;
  readonly storeSwarm0Url: string;
  readonly storeSwarm1Url: string;
  readonly relayUrls: readonly string[];
}

export interface LogPort {
  trace(event: string, fields: object): void;
}

/**
 * The message state of each object that `createAppCore` has returned. Screens read it through
 * `state/chats`.
 */
const messageStates = new WeakMap<object, MessageState>();

/**
 * Creates the object through which the app reads and changes the signed-in identity's messages.
 * When it stops, it releases the resources that were registered with it.
 */
export function createAppCore(ports: AppCorePorts) {
  const owner = {};
  const messageState = new MessageState();
  const listeners = { started: new Set<() => void>(), stopped: new Set<() => void>() };

  function emit(event: keyof typeof listeners): void {
    for (const listener of [...listeners[event]]) {
      try {
        listener();
      } catch (error) {
        console.warn(`[app-core] 事件「${event}」的监听器抛错,已忽略`, error);
        coreLog().trace('core.listener_failed', { event, message: messageOf(error) });
      }
    }
  }

  const lifecycle = new Lifecycle({
    onStart() {
      activate(owner, ports);
      emit('started');
    },
    onStopped() {
      emit('stopped');
      deactivate(owner);
    },
    onDisposeFailed(name, error) {
      console.warn(`[app-core] 释放资源「${name}」失败`, error);
      coreLog().trace('core.dispose_failed', { name, message: messageOf(error) });
    },
  });

  /** Ends the subscription when the core stops, or when the returned function is called. */
  function keep(name: string, unsubscribe: () => void): () => void {
    try {
      const release = lifecycle.register(name, unsubscribe);
      return () => void release();
    } catch (error) {
      unsubscribe();
      throw error;
    }
  }

  const core = {
    messages: createMessageApi(messageState),

    get state() {
      return lifecycle.state;
    },
    start: () => lifecycle.start(),
    stop: () => lifecycle.stop(),
    addDisposer: (name: string, dispose: () => void | Promise<void>) =>
      lifecycle.register(name, dispose),

    on(event: keyof typeof listeners, listener: () => void): () => void {
      listeners[event].add(listener);
      return () => void listeners[event].delete(listener);
    },

    currentDid: () => accountOf(ports).currentDid(),
    onAccountChange: (listener: (did: string | null) => void) =>
      keep('account.onChange', accountOf(ports).onChange(listener)),

    appState: () => appLifecycleOf(ports).state,
    onLifecycleChange: (listener: (state: string) => void) =>
      keep('lifecycle.onChange', appLifecycleOf(ports).onChange(listener)),
  };

  messageStates.set(core, messageState);
  return core;
}

export function messageStateOf(core: object): MessageState {
  const state = messageStates.get(core);
  if (state) return state;
  throw new AppCoreError('ERR_CORE_PORT_MISSING', 'message state is not owned by this core');
}

function accountOf({ account }: AppCorePorts): AccountContextPort {
  if (account) return account;
  throw new AppCoreError(
    'ERR_CORE_PORT_MISSING',
    '装配时未提供 account 端口(AccountContextPort),无法读取 / 订阅账号',
  );
}

function appLifecycleOf({ lifecycle }: AppCorePorts): AppLifecyclePort {
  if (lifecycle) return lifecycle;
  throw new AppCoreError(
    'ERR_CORE_PORT_MISSING',
    '装配时未提供 lifecycle 端口(AppLifecyclePort),无法读取 / 订阅前后台状态',
  );
}
