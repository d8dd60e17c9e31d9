import { escapeScriptText } from './pages/page-text';

/**
 * The hidden page of the Office engine, which runs in a worker. `officeCommand` passes the app's
 * commands to the worker, and `officeDispose` ends it.
 */
export const officeWorkerHtml = (engine: string, jobId: string): string => `<!doctype html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline' blob:; worker-src blob:;">
<script>
{
  const jobId = ${JSON.stringify(jobId)};
  let worker, address, lastSeq = 0;
  const post = (message) => window.ReactNativeWebView.postMessage(JSON.stringify(message));
  const fail = (seq, code) => post({ jobId, seq, type: 'error', code });

  globalThis.officeCommand = (command) => {
    if (!worker || command.jobId !== jobId) return;
    lastSeq = command.seq;
    worker.postMessage(command);
  };
  globalThis.officeDispose = () => {
    worker?.terminate();
    URL.revokeObjectURL(address);
    worker = undefined;
  };
  try {
    const engine = ${escapeScriptText(JSON.stringify(engine))};
    address = URL.createObjectURL(new Blob([engine], { type: 'text/javascript' }));
    worker = new Worker(address, { name: jobId });
    worker.onmessage = ({ data }) => worker && data.jobId === jobId && post(data);
    worker.onerror = () => worker && fail(lastSeq, 'ERR_OFFICE_WORKER');
  } catch {
    fail(0, 'ERR_OFFICE_WORKER_UNAVAILABLE');
  }
}
</script>`;
