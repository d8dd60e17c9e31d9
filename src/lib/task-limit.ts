/**
 * Limits how many tasks with the same key run at once. Each task calls `take` first, which returns
 * null if too many are running, and otherwise the function to call at the task's end.
 */
export function createTaskLimit(most: number) {
  const taken = new Map<string, number>();

  return {
    take(key: string): (() => void) | null {
      const others = taken.get(key) ?? 0;
      if (others >= most) return null;
      taken.set(key, others + 1);
      return () => {
        const left = (taken.get(key) ?? 0) - 1;
        if (left > 0) taken.set(key, left);
        else taken.delete(key);
      };
    },
  };
}
