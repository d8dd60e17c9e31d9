import type { Did } from '@/lib/did';
import { NOBODY } from '@/lib/received-values';
import { type NotifyCategory, type PreviewLevel, shouldNotify } from '@/services/push/notify-rules';
import {
  type NotificationLabel,
  type NotificationSubject,
  notificationLabel,
} from '@/services/push/push-labels';
import type { PushSender } from '@/services/push/receive/push-envelope';
import { pushTitleName } from '@/services/push/receive/push-title-name';
import type * as Contacts from '@/state/contacts';
import type { IdentityContext } from '@/state/identity-context';
import type * as Prefs from '@/state/notify-prefs';

export interface NotifyChoicesPorts {
  identityContext: Pick<IdentityContext, 'currentIdentity'>;
  prefs: Pick<typeof Prefs, 'loadCachedNotifyPrefs'>;
  contacts: Pick<typeof Contacts, 'findContactByDid'>;
}

export type NotifyChoices = ReturnType<typeof createNotifyChoices>;

/** Reads which notifications an identity wants. If the settings can't be read, all are shown. */
export function createNotifyChoices({ identityContext, prefs, contacts }: NotifyChoicesPorts) {
  const me = (): Did => identityContext.currentIdentity() ?? NOBODY;

  const previewLevel = async (did: Did): Promise<PreviewLevel> =>
    (await prefs.loadCachedNotifyPrefs(did).catch(() => null))?.preview ?? 'sender';

  return {
    /** The current identity, or an empty text after signing out. */
    me,
    previewLevel,

    async wants(category: NotifyCategory, did = me()): Promise<boolean> {
      const held = await prefs.loadCachedNotifyPrefs(did).catch(() => null);
      return !held || shouldNotify(held, category);
    },

    /**
     * The title and text of a notification. The title is the group's name, or else the name by
     * which the current identity knows the sender or caller. If the identity's settings hide names,
     * it is the app's name.
     */
    async labelFor(
      subject: NotificationSubject,
      person: PushSender | null,
    ): Promise<NotificationLabel> {
      const contact =
        person && (await contacts.findContactByDid(me(), person.did).catch(() => null));
      const displayName = pushTitleName(person, contact);
      return notificationLabel({ ...subject, displayName }, await previewLevel(me()));
    },
  };
}
