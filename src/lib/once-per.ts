/**
 * Computes a value once for each object and remembers it. The object must not change afterwards.
 */
export function oncePer<Key extends object, Value>(compute: (key: Key) => Value) {
  const known = new WeakMap<Key, { value: Value }>();

  return (key: Key): Value => {
    const found = known.get(key) ?? { value: compute(key) };
    known.set(key, found);
    return found.value;
  };
}
