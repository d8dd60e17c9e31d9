import { useNavigationContainerRef } from 'expo-router';
import { useLayoutEffect, useRef, useState } from 'react';

type Navigation = ReturnType<typeof useNavigationContainerRef>;
type Places = ReturnType<Navigation['getRootState']>;

/**
 * For whoever takes the pages off the screen for a while. The tabs, and the screens of calls, would
 * begin at their first page again, as they forget where they were. Says whether to draw the pages.
 */
export function useKeptPlaces(isWanted: boolean): boolean {
  const navigation = useNavigationContainerRef();
  const kept = useRef<Places>(undefined);
  const [isReady, setReady] = useState(isWanted);

  useLayoutEffect(() => {
    // At the start no page is there yet, only what the address says.
    if (!isWanted) {
      kept.current = navigation.isReady()
        ? navigation.getRootState()
        : (navigation.current?.getState() as Places | undefined);
      ((globalThis as any).dbg ??= []).push(['lock', navigation.isReady(), !!navigation.current, kept.current]);
    } else if (kept.current) {
      ((globalThis as any).dbg ??= []).push(['open', navigation.getRootState()]);
      navigation.resetRoot(withPlaces(navigation.getRootState(), kept.current));
      kept.current = undefined;
    }
    setReady(isWanted);
  }, [isWanted, navigation]);

  return isWanted && isReady;
}

/** Pages may have come and gone meanwhile. */
function withPlaces(now: Places, before: Places): Places {
  const routes = now.routes.map((route) => {
    const isIt = ({ key, name }: typeof route) => (key ? key === route.key : name === route.name);
    const kept = before.routes.find(isIt)?.state as Places | undefined;
    if (!kept) return route;
    return { ...route, state: route.state ? withPlaces(route.state as Places, kept) : kept };
  });
  return { ...now, routes };
}
