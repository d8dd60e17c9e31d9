import { expect, test, vi } from 'vitest';
import { didNamed } from '../../test/did-named';
import * as deps from './message-deps';

test('ports may come one after another, and only some are needed', async () => {
  expect(deps.chatKv).toThrow(/ERR_CORE_PORT_MISSING.*消息域依赖 kv 未装配/);
  deps.chatDiag('receive', 'info', 'lost');
  deps.chatBoostPeer(didNamed('1'));
  await deps.chatDiagFlush();

  const [kv, newKv, secure] = [{}, {}, {}] as never[];
  deps.configureMessageDeps({ kv });
  deps.configureMessageDeps({ secure });
  deps.configureMessageDeps({ kv: newKv });
  expect(deps.chatKv()).toBe(newKv);
  expect(deps.chatSecure()).toBe(secure);
});

test('a log that fails disturbs no message', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  const diag = () => {
    throw new Error('full');
  };
  deps.configureMessageDeps({ diag });
  deps.chatDiag('receive', 'warn', 'text', { ctx: { n: 1 } });
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});
