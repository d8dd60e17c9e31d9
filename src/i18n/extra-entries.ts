import type { Catalog } from './create-i18n';
import type { LocaleCode } from './locales';

/** Texts that came after the catalogs were closed. */
export const EXTRA_ENTRIES: Partial<Record<LocaleCode, Catalog>> = {
  en: {
    owner: 'Owner',
    键盘: 'Keyboard',
    附件: 'Attach',
    表情: 'Emoji',
    发送中: 'Sending',
    上传中: 'Uploading',
    已发送: 'Sent',
    已送达: 'Delivered',
    已读: 'Read',
    '一条消息的修改未能送达，已恢复原文':
      "Your edit couldn't be sent, so the message says again what it did before",
    '一个表情回应未能送达，已撤回': "Your reaction couldn't be sent and was removed",
    '添加 {name}为联系人': 'Add {name} to your contacts',
    '1 名成员': '1 member',
    '1 人参与 / {mm}:{ss}': '1 participant / {mm}:{ss}',
    '{hostName} 发起 · 时长 {dur} · 1 人参与': 'Started by {hostName} · {dur} · 1 participant',
    联系人都已在群里: 'All your contacts are in the group',
    '{name} 邀请你加入视频会议': '{name} invites you to a video meeting',
    '{name} 邀请你加入语音会议': '{name} invites you to a voice meeting',
    此设备从现在起显示群消息: 'This device shows the group from now on',
    未查询到支付记录: 'No payment found',
    只能使用英文字母和数字: 'Use only letters and numbers',
    '门限备份失败（①分片→门限），注册已中止可重试：':
      'Your recovery key could not be saved, so no identity was created. Please try again. Reason: ',
    '加密备份写入 store 失败（②enc_blob→store），注册已中止可重试：':
      'Your encrypted backup could not be saved, so no identity was created. Please try again. Reason: ',
    '未配置门限网络或缺钱包签名，无法完成可恢复注册': "Sign-up isn't available right now",
    'prover 未返回 account_seed（钱包）': "Sign-up isn't available right now",
    下载离线翻译语言包: 'Download offline language pack',
    '连接的地址与注册地址不一致,请用注册时的钱包地址':
      'This is not the wallet address that you signed up with',
    '原设备的授权或密钥无法核实，请重试扫码授权':
      "Couldn't verify the other device. Scan a new code",
    '设备登记未完成，请重试扫码授权': "Couldn't register this device. Scan a new code",
    'store 未返回 account-IK,无法核对 controller': "Couldn't verify the identity. Please try again",
    '该 DID 已注销/失效,拒绝入网': 'This DID has been deactivated',
    'account-IK 与 store 不一致(疑似伪造授权),已拒绝入网':
      'This authorisation may be forged and was refused',
    'DeviceCert 验签失败': 'The authorisation is invalid. Scan a new code',
    'Grant 验签失败': 'The authorisation is invalid. Scan a new code',
    '扫码授权证书与本次设备或 DID 不匹配': 'The authorisation belongs to another device',
    配对恢复凭据验证失败: 'The authorisation is invalid. Scan a new code',
    '扫码身份资料不是有效 JSON': 'The authorisation is invalid. Scan a new code',
    配对恢复请求验证失败: 'This login QR code is invalid',
    '重认证身份与当前 DID 不一致，拒绝扫码授权': 'You signed in with another identity',
    '配对通道连接较慢,请检查网络后重试': 'Slow connection. Check your network and try again',
    '消息通道连接较慢,请检查网络后重试': 'Slow connection. Check your network and try again',
    'relay-service 未启动,无法发配对消息': 'Not connected yet. Please try again',
    '未配置门限节点，无法恢复': "Sign-in isn't available right now",
    '未配置门限网络，无法登录': "Sign-in isn't available right now",
    '未配置门限网络，无法完成可恢复注册': "Sign-up isn't available right now",
    '未配置门限网络,无法设置两步验证': "Two-step verification isn't available right now",
    'store 无该身份的加密备份（GetBackup 未命中）': 'No backup found for this identity',
    'store 无该身份的加密备份(无法改口令)': 'No backup found for this identity',
    '浏览器没有打开登录页面，请允许弹出窗口后重试':
      'The browser blocked the sign-in page. Allow pop-ups and try again',
    请求超时: 'The request timed out',
    '服务地址未配置（检查 config 中的 *_BASE_URL）': "This service isn't set up",
    未在时限内查到付款到账: 'No payment arrived in time',
    'Coinbase Wallet 未返回账户': 'Coinbase Wallet returned no account',
    功能介绍: 'What the app does',
    在浏览器中允许: 'Allow it in the browser',
    '点按地址栏旁的图标，在网站权限中选择允许，然后回到这里。':
      'Press the icon beside the address, allow it for this site, and come back here.',
    应用已在另一个标签页中打开: 'The app is open in another tab',
    '关闭那个标签页后，这里会自动继续': 'Close that tab, and it goes on here',
    切换画面: 'Swap pictures',
  },
};
