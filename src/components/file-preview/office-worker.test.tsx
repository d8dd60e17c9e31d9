import { createRef } from 'react';
import { expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { toBase64 } from '@/platform/base64';
import { PageWebView, type PageWebViewHandle } from '@/platform/views/web-view';
import { PASSWORD, packedDocument } from './document-fixture';
import { officeWorkerHtml } from './office-worker';
import engine from './page-libraries/office-engine';

test('the engine unlocks a document in a page that may load nothing', async () => {
  const replies: { type: string }[] = [];
  const page = createRef<PageWebViewHandle>();
  await render(
    <PageWebView
      ref={page}
      page={{ text: officeWorkerHtml(engine, 'job') }}
      onMessage={(text) => replies.push(JSON.parse(text))}
      onFailure={(_, type) => replies.push({ type })}
    />,
  );
  const bytes = await packedDocument('lockedDoc');
  const commands = [
    { op: 'init', bytes: bytes.length },
    { op: 'chunk', offset: 0, base64: toBase64(bytes) },
    { op: 'inspect' },
    { op: 'decrypt', password: PASSWORD },
    { op: 'output', offset: 0 },
  ];
  for (const [index, command] of commands.entries()) {
    await expect.poll(() => replies).toHaveLength(index + 1);
    const full = JSON.stringify({ jobId: 'job', seq: index + 1, ...command });
    page.current?.run(`officeCommand(${full})`);
  }
  await expect
    .poll(() => replies.map(({ type }) => type))
    .toEqual([...['ready', 'ack', 'ack', 'inspection', 'decrypted', 'output']]);
});
