/**
 * Detects `count` presses in a row, each within `withinMs` of the one before. The returned function
 * gives `true` for the last one.
 */
export function createPressRun(count: number, withinMs: number) {
  let run = 0;
  let last = 0;

  return function press(now: number): boolean {
    run = now - last < withinMs ? run + 1 : 1;
    last = now;
    if (run < count) return false;
    run = 0;
    return true;
  };
}
