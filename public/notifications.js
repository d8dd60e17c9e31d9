// Shows the notifications of pages that may not do it themselves, as in browsers of phones.
self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  const bringForward = async () => {
    const [page] = await self.clients.matchAll({ type: 'window' });
    await (page ? page.focus() : self.clients.openWindow('/'));
  };
  event.waitUntil(bringForward());
});
