import { coreConfig } from '@/core/runtime';
import { urlOf } from '@/services/http/json-client';
import { prove } from './prover-client';
import { buildProveInput, type ZkMaterial } from './zk-material';

/** Any status is an answer. */
export async function checkProverHealth(): Promise<{ status: number; body: string }> {
  const response = await fetch(urlOf(coreConfig().proverBaseUrl, '/healthz'));
  return { status: response.status, body: await response.text() };
}

/** As when an identity is made with Google, but nothing comes of it. */
export const requestDiagnosticProof = (material: ZkMaterial, idToken: string) =>
  prove.prove(buildProveInput(material, idToken));
