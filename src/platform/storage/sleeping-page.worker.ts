import { promisifyRequest } from 'idb-keyval';
import { createStore } from './create-store.web';

// This worker stands for a page that falls asleep: once its text is written, it hears nothing more.
await createStore(self.name, 'texts')('readwrite', (entries) =>
  promisifyRequest(entries.put('text', 'key')),
);
postMessage('asleep');
for (const end = Date.now() + 30_000; Date.now() < end; );
postMessage('awake');
