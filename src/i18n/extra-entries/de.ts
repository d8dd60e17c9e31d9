import type { Catalog } from '../create-i18n';

/** Translations of texts that are missing in `i18n/catalogs`. New texts are added here. */
export default {
  '暂时无法读取本机数据，请重新打开应用':
    'Die Daten auf diesem Gerät sind gerade nicht lesbar. Öffne die App neu',
  owner: 'Inhaber',
  其他钱包: 'Andere Wallet',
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
  切换画面: 'Ansichten tauschen',
  缩小显示: 'Verkleinern',
  页面不存在: 'Seite nicht gefunden',
  返回首页: 'Zu den Chats',
  '{name}：': '{name}: ',
  TA: 'dieser Person',
  '{convName} · 1 条相关记录': '{convName} · 1 Treffer',
  '1 条相关记录': '1 Treffer',
  '本群消息 · 1 条结果': 'In dieser Gruppe · 1 Treffer',
  '1 名成员 · 群聊邀请': '1 Mitglied · Einladung',
  '1 位成员': '1 Mitglied',
  '已添加 1 名成员': '1 Mitglied hinzugefügt',
  '将创建群聊，含你共 1 名成员': 'Neue Gruppe mit 1 Mitglied: dir',
  '1天': '1 Tag',
  '1 天前': 'vor 1 Tag',
  '最后在线 · 1 天前': 'Zuletzt online · vor 1 Tag',
  '1 人参与 / {duration}': '1 Person / {duration}',
  '1 个人正在发言': '1 Person spricht',
  '1 条已删除': '1 gelöscht',
  '1 人被禁言': '1 stumm',
  '1 个会话': '1 Chat',
  '共 1 个文件': '1 Datei',
  '1 项': '1 Element',
  '再输入 1 个字符开始搜索': 'Gib noch 1 Zeichen ein, um zu suchen',
  '已选 1 位': '1 ausgewählt',
  '已选 1': '1 ausgewählt',
  '已选 1 人': '1 ausgewählt',
  '1 已选': '1 ausgewählt',
  群成员已满: 'Die Gruppe ist voll',
  不能与自己聊天: 'Du kannst nicht mit dir selbst chatten',
  没有可用的麦克风: 'Kein Mikrofon vorhanden',
  '无法加密，对方听不到也看不到你':
    'Die Verschlüsselung klappt nicht, daher hört und sieht dich niemand',
  '录音时间太短，请重试': 'Die Aufnahme war zu kurz. Bitte erneut versuchen',
  没有可用的摄像头: 'Keine Kamera vorhanden',
  此窗口无法保存数据: 'Dieses Fenster kann keine Daten speichern',
  '请改用普通窗口（非隐私浏览），并允许本网站保存数据':
    'Nutze ein normales Fenster statt eines privaten und erlaube dieser Website, Daten zu speichern',
  此浏览器不支持通知: 'Dieser Browser unterstützt keine Mitteilungen',
  '此浏览器无法播放这个视频，请作为文件发送':
    'Dieser Browser kann das Video nicht abspielen. Sende es stattdessen als Datei.',
  '此浏览器无法显示这张图片，请作为文件发送':
    'Dieser Browser kann das Bild nicht anzeigen. Sende es stattdessen als Datei.',
  '此图片无法显示，请选择其他图片': 'Dieses Bild kann nicht angezeigt werden. Wähle ein anderes.',
  '一次最多发送 {n} 个': 'Höchstens {n} auf einmal',
  回复自己的消息: 'Antwort auf deine Nachricht',
  保留: 'Behalten',
  '它的聊天记录和文件仍在此设备上。如果不是你注销的，请保留它们，然后重新登录。':
    'Seine Chats und Dateien sind noch auf diesem Gerät. Falls du es nicht selbst deaktiviert hast, behalte sie und melde dich wieder an.',
  服务器不认识原身份: 'Der Server kennt die alte Identität nicht',
  '它的备份还在。创建新身份会永久删除这份备份。如果你用过原身份，请返回，稍后重新登录。':
    'Ihre Sicherung ist noch da. Eine neue Identität löscht diese Sicherung für immer. Falls du die alte Identität benutzt hast, geh zurück und melde dich später wieder an.',
  找不到原身份的备份: 'Die Sicherung der alten Identität fehlt',
  '这个登录方式似乎已有身份。创建新身份后，原身份将永远无法找回。如果你用过原身份，请返回，稍后重新登录。':
    'Zu dieser Anmeldeart gibt es offenbar schon eine Identität. Wenn du eine neue erstellst, lässt sich die alte nie wiederherstellen. Falls du die alte Identität benutzt hast, geh zurück und melde dich später wieder an.',
  '创建新身份会永久删除原身份的备份。如果不是你注销的，请返回，稍后重新登录。':
    'Eine neue Identität löscht die Sicherung der alten für immer. Falls du sie nicht selbst deaktiviert hast, geh zurück und melde dich später wieder an.',
  无法显示此内容: 'Das kann nicht angezeigt werden',
  '已移出群聊。群聊的加密更新完成后，新消息才会发出。':
    'Aus der Gruppe entfernt. Neue Nachrichten gehen erst hinaus, wenn die Verschlüsselung der Gruppe erneuert ist.',
  '移出失败，请重试。原邀请链接已失效。':
    'Entfernen fehlgeschlagen. Bitte erneut versuchen. Der bisherige Einladungslink ist schon ungültig.',
  '主持人已将你静音，并关闭了你的摄像头':
    'Der Host hat dich stummgeschaltet und deine Kamera ausgeschaltet',
  '移出后对方将无法查看后续消息。但有邀请链接的人可以再次加入，除非你开启“{setting}”。':
    'Die Person sieht danach gesendete Nachrichten nicht mehr. Wer einen Einladungslink hat, kann aber wieder beitreten, außer du schaltest „{setting}“ ein.',
  '移出后对方将无法查看后续消息。现有的邀请链接也会失效。':
    'Die Person sieht danach gesendete Nachrichten nicht mehr. Auch der bisherige Einladungslink wird ungültig.',
  '新链接生成后，旧链接将立即失效。但知道旧链接的人能推算出新链接。只有开启“{setting}”，才能把他们拦在群外。':
    'Der alte Link wird ungültig, sobald der neue erstellt ist. Wer den alten kennt, kann den neuen aber erraten. Nur „{setting}“ hält diese Personen fern.',
  二维码已下载: 'QR-Code heruntergeladen',
  服务器不认识你的身份: 'Der Server kennt deine Identität nicht',
  '别人现在无法给你发消息。你的聊天记录仍在此设备上。':
    'Andere können dir gerade keine Nachrichten schicken. Deine Chats sind noch auf diesem Gerät.',
} satisfies Catalog;
