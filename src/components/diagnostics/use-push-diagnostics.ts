import { useEffect, useEffectEvent, useState } from 'react';
import { exportAppLog } from '@/diagnostics/app-log';
import { readColdStart } from '@/diagnostics/cold-start';
import { clearDiagLog } from '@/diagnostics/push-diag-log';
import { logFailure, messageOf } from '@/lib/errors';
import { copyText } from '@/platform/clipboard';
import { pushDiagnostics } from '@/services/push/push-diagnostics';
import { formatDiagnostics } from '@/services/push/push-report';

const COPIED_MS = 1500;

const warn = logFailure('[push/diag]');

/**
 * Collects a report about notifications, and has the steps with which the user can test and repair
 * them.
 */
export function usePushDiagnostics() {
  const [text, setText] = useState('正在采集…');
  const [exportStatus, setExportStatus] = useState('');
  const [copied, setCopied] = useState<'all' | 'start' | null>(null);

  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(setCopied, COPIED_MS, null);
    return () => clearTimeout(timer);
  }, [copied]);

  async function collect(): Promise<void> {
    setText('正在采集…');
    await pushDiagnostics
      .collectDiagnostics()
      .then((report) => setText(formatDiagnostics(report)))
      .catch((error) => setText(`采集失败：${messageOf(error)}`));
  }
  const collectFirst = useEffectEvent(collect);
  useEffect(() => void collectFirst(), []);

  const copy = (content: string, what: 'all' | 'start'): Promise<void> =>
    copyText(content)
      .then(() => setCopied(what))
      .catch(warn);

  async function copyToken(): Promise<void> {
    const token = await pushDiagnostics.debugRawPushToken();
    if (!token) return setText('取不到 token');
    setText(`完整 FCM token（已复制到剪贴板）：\n\n${token}`);
    await copyText(token).catch(warn);
  }

  async function exportLog(): Promise<void> {
    setExportStatus('正在导出…');
    await exportAppLog()
      .then((path) => setExportStatus(`已导出:${path.split('/').at(-1)}`))
      .catch((error) => setExportStatus(`导出失败:${messageOf(error)}`));
  }

  return {
    ...{ text, exportStatus, copied },
    steps: {
      callByVoice: () => pushDiagnostics.debugPresentTestCall('audio').catch(warn),
      callByVideo: () => pushDiagnostics.debugPresentTestCall('video').catch(warn),
      dismissCall: () => pushDiagnostics.debugDismissTestCall().catch(warn),
      registerAnew: () => pushDiagnostics.debugForceRegisterToken().then(collect).catch(warn),
      copyToken,
      collect,
      copyAll: () => copy(text, 'all'),
      copyColdStart: async () =>
        copy((await readColdStart()) ?? '(还没有冷启动记录:关掉 App 重开一次再来)', 'start'),
      clearLog: () => clearDiagLog().then(collect).catch(warn),
      renewToken: () =>
        pushDiagnostics
          .renewDiagnosticPushToken()
          .then(collect)
          .catch(logFailure('[push/diag] 换发 token 失败:')),
      exportLog,
    },
  };
}
