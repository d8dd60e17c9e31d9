import { AppCoreError } from './app-core-error';

export interface LifecycleHooks {
  onStart(): void;
  onStopped(): void;
  onDisposeFailed(name: string, error: unknown): void;
}

interface Resource {
  name: string;
  dispose(): void | Promise<void>;
}

/**
 * The life of an app core, which goes once from "created" to "started" to "stopped". At the end, it
 * releases the registered resources.
 */
export class Lifecycle {
  private current: 'created' | 'started' | 'stopped' = 'created';
  private stopping: Promise<void> | null = null;
  private readonly entries: Resource[] = [];

  constructor(private readonly hooks: LifecycleHooks) {}

  get state() {
    return this.current;
  }

  start(): void {
    if (this.current === 'started') return;
    if (this.current === 'stopped') {
      throw new AppCoreError(
        'ERR_CORE_STOPPED',
        '实例已 stop(),不能再 start();需要新实例请重新 createAppCore',
      );
    }
    this.hooks.onStart();
    this.current = 'started';
  }

  /**
   * Registers a resource, which is released when the app core stops. The returned function releases
   * it earlier.
   */
  register(name: string, dispose: Resource['dispose']): () => Promise<void> {
    if (this.stopping) {
      throw new AppCoreError(
        'ERR_CORE_STOPPED',
        `实例已 stop(),不能再登记资源「${name}」(登记了也不会被释放)`,
      );
    }
    const entry = { name, dispose };
    this.entries.push(entry);
    return async () => {
      const index = this.entries.indexOf(entry);
      if (index < 0) return;
      this.entries.splice(index, 1);
      await dispose();
    };
  }

  /** Releases all resources, the newest first. Every call returns the same promise. */
  stop(): Promise<void> {
    // The resources are released a moment later, so that one of them which calls `stop` gets this
    // same promise.
    this.stopping ??= Promise.resolve().then(() => this.releaseAll());
    return this.stopping;
  }

  private async releaseAll(): Promise<void> {
    const failures: { name: string; error: unknown }[] = [];
    for (let entry = this.entries.pop(); entry; entry = this.entries.pop()) {
      try {
        await entry.dispose();
      } catch (error) {
        failures.push({ name: entry.name, error });
        this.hooks.onDisposeFailed(entry.name, error);
      }
    }
    this.current = 'stopped';
    this.hooks.onStopped();
    if (failures.length === 0) return;

    const names = failures.map(({ name }) => name).join('、');
    throw new AppCoreError(
      'ERR_CORE_STOP_FAILED',
      `${failures.length} 个资源释放失败(其余已释放):${names}`,
      failures.map(({ error }) => error),
    );
  }
}
