import { incomingCallHints } from '@/services/call/signals/incoming-call-hints';
import { wireSystemCallUi } from '@/services/call/system/system-call-wiring';
import * as chats from '@/state/chats';
import { findLoadedContact } from '@/state/contacts';
import { identityContext } from '@/state/identity-context';
import { loadCachedNotifyPrefs, subscribeNotifyPrefs } from '@/state/notify-prefs';
import { createPushBackground } from './create-push-background';
import { registerNativeNotificationEvents } from './notify/notification-presses';
import { shouldNotify } from './notify-rules';
import { pushBridge } from './push-bridge';
import { incomingCallerIdentity } from './receive/incoming-caller';
import { pushTitleName } from './receive/push-title-name';
import { tokenRegistry } from './registration/token-registry';

export const { startPushes } = createPushBackground({ chats, hearUser });

function hearUser(answerCall: typeof pushBridge.handleCallNotificationAction): void {
  registerNativeNotificationEvents(answerCall);
  wireSystemCallUi({
    currentIdentity: identityContext.currentIdentity,
    wantsCalls: async (did) => shouldNotify(await loadCachedNotifyPrefs(did), 'call'),
    registeredWithVoip: tokenRegistry.registeredWithVoip,
    subscribe: subscribeCallChoices,
    callerName,
    bannerAction: (answer, id) =>
      pushBridge.handleCallNotificationAction(answer, id, incomingCallHints.announced(id)),
  });
}

/**
 * Reports changes of the notification settings and of the registration for pushes, because both
 * decide whether the phone's own call screen may be used.
 */
function subscribeCallChoices(listener: () => void): () => void {
  const ends = [subscribeNotifyPrefs(listener), tokenRegistry.subscribeRegistration(listener)];
  return () => {
    for (const end of ends) end();
  };
}

function callerName(meetingId: string): string {
  const caller = incomingCallerIdentity(meetingId);
  const me = identityContext.currentIdentity();
  const contact = caller && me ? findLoadedContact(me, caller.did) : null;
  return pushTitleName(caller, contact) ?? '';
}
