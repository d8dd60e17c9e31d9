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
  const werePagesDrawn = useRef(false);
  const [isReady, setReady] = useState(isWanted);

  useLayoutEffect(() => {
    if (isWanted) {
      if (kept.current) {
        navigation.resetRoot(withPlaces(navigation.getRootState(), kept.current));
      }
      kept.current = undefined;
      werePagesDrawn.current = true;
    } else if (werePagesDrawn.current) {
      kept.current = navigation.isReady() ? navigation.getRootState() : undefined;
    } else {
      // What the address says, which the root's own state leaves out until the pages are there.
      kept.current = navigation.current?.getState() as Places | undefined;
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
