/**
 * Gives out a limited number of places for each key. `take` returns the function that gives the
 * place back, or null if none is free.
 */
export function createPlaces(most: number) {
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
