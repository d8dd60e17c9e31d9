import { useLocalSearchParams } from 'expo-router';

/**
 * The parameters in the screen's address. Anybody can write an address. If it contains a parameter
 * twice, the router returns a list, but screens expect a text. So only the first one is used.
 */
export function useRouteParams<Name extends string>(): Partial<Record<Name, string>> {
  const params = Object.entries(useLocalSearchParams());
  return Object.fromEntries(
    params.map(([name, value]) => [name, Array.isArray(value) ? value[0] : value]),
  ) as Partial<Record<Name, string>>;
}
