import { useLocalSearchParams } from 'expo-router';

/**
 * What the screen's address says. Anybody can write one, and of a parameter that it names twice the
 * router makes a list, where screens expect a text: the first counts.
 */
export function useRouteParams<Name extends string>(): Partial<Record<Name, string>> {
  const params = Object.entries(useLocalSearchParams());
  return Object.fromEntries(
    params.map(([name, value]) => [name, Array.isArray(value) ? value[0] : value]),
  ) as Partial<Record<Name, string>>;
}
