import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { Script } from 'node:vm';
import { expect, onTestFinished } from 'vitest';
import { nodeFolder } from '@/platform/storage/node-folder';
import { EXPO, QUIET } from '../../scripts/build-web-app.ts';
import { test } from '../kit.ts';
import { type AndroidPhone, startAndroid } from './android-phone.ts';

/** What the engine and the packages say about code that only works elsewhere. */
const FAULT = /uncaught|is not a function|is not defined|not a constructor|Invalid key|not a valid/;

const bundle = buildBundle();

test('on Android two people sign up and talk, also after a restart', async ({ network }) => {
  const phones: AndroidPhone[] = [];
  const folder = mkdtempSync(join(nodeFolder('android'), 'phones-'));
  function start(name: string): AndroidPhone {
    const phone = startAndroid({
      bundle,
      config: network.config,
      name,
      folder: join(folder, name),
    });
    phones.push(phone);
    onTestFinished(phone.stop);
    return phone;
  }

  const [ada, ben] = [start('ada'), start('ben')];
  await Promise.all([signUp(ada, 'Google'), signUp(ben, 'Apple')]);
  await ben.go('profile');
  await ben.press('用户名');
  await ben.write('用户名', 'benjamin');
  await ben.see('可用');
  await ben.press('确认');
  await ben.see('@benjamin');
  await ben.press('返回');

  await ada.go('contact-add');
  await ada.write('搜索 DID / 用户名', 'benja');
  await ada.press('@benjamin');
  await ada.press('完成');
  await ada.press('发消息');
  await send(ada, 'Shall we meet? 你好 😀');
  await ben.press('Shall we meet?');
  await ada.see('已读');
  await ben.choose('Shall we meet?', '👍');
  await ada.see('👍');

  ada.stop();
  await send(ben, 'On Sunday');
  await start('ada').see('On Sunday');

  expect(phones.flatMap(({ warnings }) => warnings).filter((line) => FAULT.test(line))).toEqual([]);
});

async function signUp(phone: AndroidPhone, provider: string): Promise<void> {
  for (const button of ['创建身份', `使用 ${provider} 账号创建`, '开始聊天'])
    await phone.press(button);
  await phone.see('还没有聊天');
}

async function send(phone: AndroidPhone, text: string): Promise<void> {
  await phone.write('输入消息', text);
  await phone.press('发送');
}

function buildBundle(): Script {
  const folder = nodeFolder('android-bundle');
  const options = ['--platform', 'android', '--no-bytecode', '--no-minify', '--output-dir', folder];
  execFileSync(process.execPath, [EXPO, 'export', ...options], {
    env: { ...process.env, ...QUIET },
  });
  const { fileMetadata } = JSON.parse(readFileSync(join(folder, 'metadata.json'), 'utf8'));
  const filename = join(folder, fileMetadata.android.bundle);
  return new Script(readFileSync(filename, 'utf8'), { filename });
}
