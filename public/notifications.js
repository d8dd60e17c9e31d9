// Shows the notifications of pages that may not do it themselves, as in browsers of phones.
self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  const bringForward = async () => {
    // Also the page that registered this worker, which belongs to it only once it is loaded again.
    const [page] = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
    await (page ? page.focus() : self.clients.openWindow('/'));
  };
  event.waitUntil(bringForward());
});
