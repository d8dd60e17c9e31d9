import { serverTimeNow } from '@/core/server-clock';
import { logFailure } from '@/lib/errors';

/** Keeps many deadlines with a single timer, which is set to the earliest one. */
export class OutboxWakeups {
  private readonly deadlines = new Map<string, number>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly onDue: () => Promise<unknown>) {}

  schedule(id: string, at: number): void {
    this.deadlines.set(id, at);
    this.arm();
  }

  cancel(id: string): void {
    if (this.deadlines.delete(id)) this.arm();
  }

  clear(): void {
    this.deadlines.clear();
    this.arm();
  }

  private arm(): void {
    clearTimeout(this.timer);
    if (this.deadlines.size === 0) return;
    const earliest = Math.min(...this.deadlines.values());
    this.timer = setTimeout(() => this.wake(), Math.max(0, earliest - serverTimeNow()));
  }

  private wake(): void {
    const now = serverTimeNow();
    const due = [...this.deadlines].filter(([, at]) => at <= now);
    for (const [id] of due) this.deadlines.delete(id);
    this.arm();
    this.onDue().catch(logFailure('[outbox] 重试失败:'));
  }
}
