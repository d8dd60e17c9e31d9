import { useNavigationContainerRef } from 'expo-router';
import { useLayoutEffect, useRef, useState } from 'react';

type Navigation = ReturnType<typeof useNavigationContainerRef>;
type Places = ReturnType<Navigation['getRootState']>;

/**
 * Remembers which pages are open while a component removes all of them from the screen. Without
 * this, the tabs and the screens of calls would start again at their first page. Returns whether
 * the pages should be drawn.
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
      // Until the pages are drawn for the first time, `getRootState` lacks the page that the
      // address names, but `getState` has it.
      kept.current = navigation.current?.getState() as Places | undefined;
    }
    setReady(isWanted);
  }, [isWanted, navigation]);

  return isWanted && isReady;
}

/** Returns `now` with the nested pages that its routes had in `before`. */
function withPlaces(now: Places, before: Places): Places {
  const routes = now.routes.map((route) => {
    const isIt = ({ key, name }: typeof route) => (key ? key === route.key : name === route.name);
    const kept = before.routes.find(isIt)?.state as Places | undefined;
    if (!kept) return route;
    return { ...route, state: route.state ? withPlaces(route.state as Places, kept) : kept };
  });
  return { ...now, routes };
}
