import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';
import { pauseAfterFailure } from '@/services/runtime/watch-return';

/** Keeps many deadlines with a single pause, which ends with the earliest one. */
export class OutboxWakeups {
  private readonly deadlines = new Map<string, number>();
  private pause = new AbortController();

  constructor(private readonly onDue: () => Promise<unknown>) {}

  schedule(id: string, at: number): void {
    this.deadlines.set(id, at);
    void this.arm();
  }

  cancel(id: string): void {
    if (this.deadlines.delete(id)) void this.arm();
  }

  clear(): void {
    this.deadlines.clear();
    void this.arm();
  }

  private async arm(): Promise<void> {
    this.pause.abort();
    if (this.deadlines.size === 0) return;
    this.pause = new AbortController();
    const { signal } = this.pause;
    const earliest = Math.min(...this.deadlines.values());
    await pauseAfterFailure(Math.max(0, earliest - serverTimeNow()), signal);
    if (!signal.aborted) this.wake();
  }

  private wake(): void {
    const now = serverTimeNow();
    const due = [...this.deadlines].filter(([, at]) => at <= now);
    for (const [id] of due) this.deadlines.delete(id);
    void this.arm();
    this.onDue().catch(logFailure('[outbox] 重试失败:'));
  }
}
