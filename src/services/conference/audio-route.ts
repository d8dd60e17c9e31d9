import { useSyncExternalStore } from 'react';
import { pushLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf } from '@/lib/errors';
import { type AudioRoute, requireAudioRoute } from '@/platform/audio-route';
import {
  type AudioRoutePort,
  type AudioRouteSnapshot,
  createAudioRouteController,
} from './audio-route-controller';

const controller = createAudioRouteController();

/**
 * Lets the user switch the meeting's sound between loudspeaker and earpiece. `request` asks the
 * phone for a switch.
 */
export function startConferenceAudioRoute(request: AudioRoutePort['request']): void {
  let route: AudioRoute;
  try {
    route = requireAudioRoute();
  } catch (error) {
    controller.stop();
    logFailure('[audio-route] 原生路由观察不可用')(error);
    pushLog('voip', 'warn', '[audio-route] unavailable', { ctx: { error: messageOf(error) } });
    return;
  }
  controller.start({
    read: route.getRoute,
    watch: route.watch,
    request,
    log: (event, ctx) => pushLog('voip', 'info', `[audio-route] ${event}`, { ctx }),
  });
}

export const stopConferenceAudioRoute = controller.stop;
export const selectConferenceAudioRoute = controller.select;

export const useConferenceAudioRoute = (): AudioRouteSnapshot =>
  useSyncExternalStore(controller.subscribe, controller.getSnapshot);
