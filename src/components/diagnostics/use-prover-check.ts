import { useState } from 'react';
import { GOOGLE_OIDC_CLIENT_IDS, PROVER_BASE_URL } from '@/core/build-config';
import { messageOf } from '@/lib/errors';
import { type GoogleAnswer, GoogleSignIn } from '@/platform/sign-in/google-sign-in';
import { withSystemUI } from '@/services/app-lock/system-ui';
import type { ServiceError } from '@/services/http/service-error';
import { checkProverHealth, requestDiagnosticProof } from '@/services/identity/prove-diagnostics';
import { prepareZkMaterial } from '@/services/identity/zk-material';

/**
 * Checks whether the prover can be reached, and lets it prove a sign-in with Google. Its answers
 * are only shown, never written to the console, because the app's log would keep them.
 */
export function useProverCheck() {
  const [material] = useState(() => prepareZkMaterial());
  const [log, setLog] = useState('就绪。先①查 /healthz，再②登录出证明。');
  const [isBusy, setBusy] = useState(false);
  const google = GoogleSignIn.useRequest({
    clientIds: GOOGLE_OIDC_CLIENT_IDS,
    nonce: material.nonce,
  });

  async function checkHealth(): Promise<void> {
    setLog('GET /healthz ...');
    const text = await checkProverHealth().then(
      ({ status, body }) => `/healthz [${status}]: ${body}`,
      (error) =>
        `/healthz 连接失败: ${messageOf(error)}（真机须与 prover 在同一局域网：${PROVER_BASE_URL}）`,
    );
    setLog(text);
  }

  async function proofFor(answer: GoogleAnswer): Promise<string> {
    if (answer.type === 'error') {
      const { code } = Object(answer.error);
      return `Google 登录 error: ${JSON.stringify({ code, message: messageOf(answer.error) })}`;
    }
    if (answer.type !== 'success') return `Google 登录 type=${answer.type}`;
    if (!answer.idToken) return `无 id_token。params=${JSON.stringify(answer.params)}`;
    setLog('拿到 id_token，POST /v0/prove ...');
    const result = await requestDiagnosticProof(material, answer.idToken);
    return `✅ prove 成功：\n${JSON.stringify(result, null, 2)}`;
  }

  async function signIn(): Promise<void> {
    setBusy(true);
    setLog(await withSystemUI(google.prompt).then(proofFor).catch(describe));
    setBusy(false);
  }

  return { material, log, canSignIn: !!google.request && !isBusy, checkHealth, signIn };
}

function describe(error: unknown): string {
  const { code, status } = Object(error) as Partial<ServiceError>;
  if (!code) return `异常：${messageOf(error)}`;
  return `prove 失败 [HTTP ${status ?? '-'} / ${code}]：${messageOf(error)}`;
}
