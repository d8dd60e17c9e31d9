import { ScrollView, StyleSheet } from 'react-native';
import { SafeAreaView } from 'react-native-safe-area-context';
import { liveKitGlobalsError, liveKitGlobalsReady } from '@/boot/media-globals';
import { AppText } from '@/components/ui/app-text';
import { useT } from '@/i18n/i18n';
import { CallColors } from '@/theme/call-design';
import { S, T } from '@/theme/tokens';
import { Btn, Card, Fault, Field, Note, Row } from './dev-livekit-blocks';
import { VideoTiles } from './dev-livekit-tiles';
import { type DevLiveKit, useDevLiveKit } from './use-dev-livekit';

/**
 * For trying out the media servers with two devices, without a call. No button leads to this page,
 * only its address.
 */
export function DevLiveKitScreen() {
  const dev = useDevLiveKit();
  return (
    <SafeAreaView style={styles.page}>
      <ScrollView contentContainerStyle={styles.cards} keyboardShouldPersistTaps="handled">
        <AppText role="heading" style={styles.title}>
          SFU 真机联调
        </AppText>
        <SelfCheck {...dev} />
        <Parameters {...dev} />
        <Connection {...dev} />
        <Actions {...dev} />
        <VideoTiles preview={dev.preview} videos={dev.videos} />
        <Card title="⑥ 日志">
          {dev.lines.map((line, index) => (
            // New lines come first, so a line's key is its place counted from the end.
            <AppText raw key={dev.lines.length - index} selectable style={styles.line}>
              {line}
            </AppText>
          ))}
        </Card>
      </ScrollView>
    </SafeAreaView>
  );
}

function SelfCheck({ isAvailable, identity: { did, error } }: DevLiveKit) {
  const session = did ? '✓ 已载入' : '载入中…';
  return (
    <Card title="① 环境自检">
      <Row
        label="启动时全局注册"
        value={liveKitGlobalsReady ? '✓ 成功' : '✗ 失败'}
        bad={!liveKitGlobalsReady}
      />
      {liveKitGlobalsError ? <Fault text={String(liveKitGlobalsError)} /> : null}
      <Row label="原生模块在位" value={isAvailable ? '✓ 是' : '✗ 否'} bad={!isAvailable} />
      <Row label="设备会话" value={error ? '✗ 失败' : session} bad={!!error} />
      {error && <Fault text={error} />}
      <Row label="本机 DID" value={did ?? '—'} />
      <Note text="DID 现在来自 loadDeviceSession(),**不再手填** —— 手填的 DID 换不到 token(sidecar 要 name-service 里存在且 Grant 对得上的那一个)。" />
    </Card>
  );
}

const Parameters = (dev: DevLiveKit) => (
  <Card title="② 参数(只剩这两项要手填)">
    <Field
      label="meetingId(22 位 base64url)"
      value={dev.meetingId}
      onChangeText={dev.setMeetingId}
      placeholder="点下面「生成」或经 deep link 灌入"
    />
    <Btn label="生成 meetingId" onPress={dev.newMeetingId} />
    <Field
      label="MMS(32B hex)"
      value={dev.mms}
      onChangeText={dev.setMms}
      placeholder="两台填同一把"
    />
    <Btn label="生成 MMS" onPress={dev.newSecret} />
    <Btn
      label={dev.withKeys ? '密钥注入:开' : '密钥注入:关(负向验证 —— 预期应看到雪花)'}
      onPress={dev.toggleKeys}
    />
    <Note text="两台的 meetingId 与 MMS 必须**逐字节相同**。ws 地址与 JWT 已不用填 —— 前者由 relay 发现出的 SfuRecord 给,后者由 sidecar 签发。" />
  </Card>
);

function Connection({ conn, media }: DevLiveKit) {
  const t = useT();
  const { discoverMs, selectMs, tokenMs, connectMs, totalMs } = conn.timings;
  const times = { discoverMs, selectMs, tokenMs, connectMs, totalMs };
  const shown = Object.fromEntries(
    Object.entries(times).map(([name, ms]) => [name, ms === undefined ? '-' : Math.round(ms)]),
  );
  return (
    <Card title="③ 编排状态(诊断用)">
      <Row label="阶段" value={conn.state} bad={conn.state === 'failed'} />
      <Row label="LiveKit" value={media} />
      <Row label="候选 peer" value={conn.peerId ?? '—'} />
      <Row label="尝试次数" value={conn.attempt} />
      <Row
        label="耗时(ms)"
        value={t(
          '发现{discoverMs} 选点{selectMs} 换票{tokenMs} 建连{connectMs} 共{totalMs}',
          shown,
        )}
      />
      {conn.error && <Fault text={conn.error} />}
      <Note text="失败时上面那行红字里带 code / status / **trace_id** —— 换 token 若报 401 ERR_NOT_ELIGIBLE, 把 trace_id 抄给 sfu 侧查日志。sidecar 把准入第 2~4 步(解 account_ik_pub / 验 sig_acct_ik / 验 sig_signer)**全收敛成同一个错误码**(反 DID 枚举),本端分不出是哪一步。" />
    </Card>
  );
}

function Actions(dev: DevLiveKit) {
  const { isAvailable, preview, identity, withKeys } = dev;
  return (
    <Card title="④ 操作">
      <Note text="0 号是独立的(纯客户端,不需要 SFU / token / 任何参数);1 号一步走完真实路径。" />
      <Btn
        label={preview ? '0. 关闭本地预览' : '0. 仅本地预览(不需要 SFU)'}
        disabled={!isAvailable}
        onPress={dev.togglePreview}
      />
      <Btn
        label="1. 连接(真实路径:发现→验签→选点→换 token→建连)"
        disabled={!isAvailable || !identity.did}
        onPress={dev.connect}
      />
      <Btn
        label="2. 发布摄像头"
        disabled={!isAvailable}
        onPress={() => void dev.publish('video')}
      />
      <Btn
        label="2. 发布麦克风"
        disabled={!isAvailable}
        onPress={() => void dev.publish('audio')}
      />
      <Btn
        label="新人进房后:重新注入 K_send"
        disabled={!isAvailable || !withKeys}
        onPress={dev.injectKeys}
      />
      <Btn label="断开" danger onPress={dev.disconnect} />
      <Note text="★ 新人进房后必须再注入一次,否则新人的画面一直是雪花。通话时由应用自动完成,本页靠手点。" />
    </Card>
  );
}

const styles = StyleSheet.create({
  page: { backgroundColor: CallColors.bg, flex: 1 },
  cards: { gap: S.lg, padding: S.lg },
  title: { ...T.titleSm, color: CallColors.text },
  line: { ...T.tiny, color: CallColors.subText },
});
