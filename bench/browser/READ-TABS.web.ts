import '@/entry.web';

(globalThis as any).appStores = () => ({
  chats: require('@/state/chats'),
  contacts: require('@/state/contacts'),
  prefs: require('@/state/conv-prefs'),
  i18n: require('@/i18n/i18n'),
  frames: {
    ...require('@/services/chat/codecs/cards'),
    ...require('@/services/chat/codecs/reply'),
    ...require('@/services/chat/codecs/media-frame'),
    ...require('@/services/chat/codecs/mentions'),
  },
  update: require('@/services/update/update-store'),
  router: require('expo-router').router,
});
