import type { Catalog } from '../create-i18n';

/** Texts that came after the catalogs were closed. */
export default {
  owner: 'Inhaber',
  键盘: 'Tastatur',
  附件: 'Anhängen',
  表情: 'Emojis',
  发送中: 'Wird gesendet',
  应用已更新: 'Die App wurde aktualisiert',
  '请重新加载页面，然后继续。': 'Lade die Seite neu, um weiterzumachen.',
  稍后: 'Später',
  重新加载: 'Neu laden',
  上传中: 'Wird hochgeladen',
  已发送: 'Gesendet',
  已送达: 'Zugestellt',
  已读: 'Gelesen',
  '一条消息的修改未能送达，已恢复原文':
    'Deine Änderung konnte nicht gesendet werden. Die Nachricht hat wieder ihren alten Text',
  '一个表情回应未能送达，已撤回': 'Deine Reaktion konnte nicht gesendet werden und wurde entfernt',
  '添加 {name}为联系人': '{name} zu deinen Kontakten hinzufügen',
  '1 名成员': '1 Mitglied',
  '1 人参与 / {mm}:{ss}': '1 Person / {mm}:{ss}',
  '{hostName} 发起 · 时长 {dur} · 1 人参与': 'Host: {hostName} · {dur} · 1 Person',
  联系人都已在群里: 'Alle deine Kontakte sind schon in der Gruppe',
  '{name} 邀请你加入视频会议': '{name} lädt dich zu einem Video-Meeting ein',
  '{name} 邀请你加入语音会议': '{name} lädt dich zu einem Sprach-Meeting ein',
  此设备从现在起显示群消息: 'Dieses Gerät zeigt die Gruppennachrichten ab jetzt an',
  未查询到支付记录: 'Keine Zahlung gefunden',
  只能使用英文字母和数字: 'Verwende nur Buchstaben (A–Z) und Ziffern',
  '门限备份失败（①分片→门限），注册已中止可重试：':
    'Dein Wiederherstellungsschlüssel konnte nicht gespeichert werden, deshalb wurde keine Identität erstellt. Bitte erneut versuchen. Grund: ',
  '加密备份写入 store 失败（②enc_blob→store），注册已中止可重试：':
    'Dein verschlüsseltes Backup konnte nicht gespeichert werden, deshalb wurde keine Identität erstellt. Bitte erneut versuchen. Grund: ',
  '未配置门限网络或缺钱包签名，无法完成可恢复注册': 'Die Registrierung ist gerade nicht verfügbar',
  'prover 未返回 account_seed（钱包）': 'Die Registrierung ist gerade nicht verfügbar',
  下载离线翻译语言包: 'Offline-Sprachpaket herunterladen',
  离线翻译语言包: 'Offline-Sprachpakete',
  下载失败: 'Download fehlgeschlagen',
  可用: 'Verfügbar',
  '译自{name}': 'Übersetzt aus: {name}',
  译文: 'Übersetzung',
  中文: 'Chinesisch',
  繁体中文: 'Traditionelles Chinesisch',
  '连接的地址与注册地址不一致,请用注册时的钱包地址':
    'Mit dieser Wallet-Adresse hast du dich nicht registriert',
  '原设备的授权或密钥无法核实，请重试扫码授权':
    'Das andere Gerät konnte nicht überprüft werden. Scanne einen neuen Code',
  '设备登记未完成，请重试扫码授权':
    'Dieses Gerät konnte nicht registriert werden. Scanne einen neuen Code',
  'store 未返回 account-IK,无法核对 controller':
    'Die Identität konnte nicht überprüft werden. Bitte erneut versuchen',
  '该 DID 已注销/失效,拒绝入网': 'Diese DID wurde deaktiviert',
  'account-IK 与 store 不一致(疑似伪造授权),已拒绝入网':
    'Diese Autorisierung ist möglicherweise gefälscht und wurde abgelehnt',
  'DeviceCert 验签失败': 'Die Autorisierung ist ungültig. Scanne einen neuen Code',
  'Grant 验签失败': 'Die Autorisierung ist ungültig. Scanne einen neuen Code',
  '扫码授权证书与本次设备或 DID 不匹配': 'Die Autorisierung gehört zu einem anderen Gerät',
  配对恢复凭据验证失败: 'Die Autorisierung ist ungültig. Scanne einen neuen Code',
  '扫码身份资料不是有效 JSON': 'Die Autorisierung ist ungültig. Scanne einen neuen Code',
  配对恢复请求验证失败: 'Dieser Anmelde-QR-Code ist ungültig',
  '重认证身份与当前 DID 不一致，拒绝扫码授权':
    'Du hast dich mit einer anderen Identität angemeldet',
  '配对通道连接较慢,请检查网络后重试':
    'Langsame Verbindung. Prüfe dein Netz und versuche es erneut',
  '消息通道连接较慢,请检查网络后重试':
    'Langsame Verbindung. Prüfe dein Netz und versuche es erneut',
  'relay-service 未启动,无法发配对消息': 'Noch nicht verbunden. Bitte erneut versuchen',
  '未配置门限节点，无法恢复': 'Die Anmeldung ist gerade nicht verfügbar',
  '未配置门限网络，无法登录': 'Die Anmeldung ist gerade nicht verfügbar',
  '未配置门限网络，无法完成可恢复注册': 'Die Registrierung ist gerade nicht verfügbar',
  '未配置门限网络,无法设置两步验证': 'Die zweistufige Bestätigung ist gerade nicht verfügbar',
  'store 无该身份的加密备份（GetBackup 未命中）': 'Kein Backup für diese Identität gefunden',
  'store 无该身份的加密备份(无法改口令)': 'Kein Backup für diese Identität gefunden',
  '浏览器没有打开登录页面，请允许弹出窗口后重试':
    'Der Browser hat die Anmeldeseite blockiert. Erlaube Pop-ups und versuche es erneut',
  请求超时: 'Zeitüberschreitung bei der Anfrage',
  '服务地址未配置（检查 config 中的 *_BASE_URL）': 'Dieser Dienst ist nicht eingerichtet',
  未在时限内查到付款到账: 'Die Zahlung ist nicht rechtzeitig eingegangen',
  功能介绍: 'Was die App kann',
  在浏览器中允许: 'Im Browser erlauben',
  '点按地址栏旁的图标，在网站权限中选择允许，然后回到这里。':
    'Tippe auf das Symbol neben der Adresse, erlaube den Zugriff für diese Website und komm hierher zurück.',
  应用已在另一个标签页中打开: 'Die App ist in einem anderen Tab geöffnet',
  '关闭那个标签页后，这里会自动继续': 'Schließe den anderen Tab, dann geht es hier weiter',
  切换画面: 'Bilder tauschen',
  缩小显示: 'Verkleinern',
  页面不存在: 'Seite nicht gefunden',
  返回首页: 'Zu den Chats',
  '{name}：': '{name}: ',
  TA: 'dieser Person',
} satisfies Catalog;
