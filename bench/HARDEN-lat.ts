import '/work/main/scripts/node-variants.ts';
const { startLocalNetwork } = await import('/work/main/localnet/network.ts');
const { bundlePhone } = await import('/work/main/e2e/headless/bundle-phone.ts');
const { startPhone } = await import('/work/main/e2e/headless/start-phone.ts');
const network = await startLocalNetwork();
const program = await bundlePhone();
const join = async (name: string) => { const phone = await startPhone({ program, config: network.config }); return { phone, did: await phone.create('google', name + '@example.com') }; };
const [ann, ben] = [await join('ann'), await join('ben')];
const times: number[] = [], bare: number[] = [], ping: number[] = [], pub: number[] = [], http: number[] = [];
await ben.phone.overhear('did:zq:' + '12'.repeat(16));
for (let n = 0; n < 80; n++) {
  const text = `text ${n}`;
  let t = performance.now();
  const got = ben.phone.received(ann.did, text);
  await ann.phone.write(ben.did, text);
  await got;
  times.push(performance.now() - t);
  await new Promise(r => setTimeout(r, 60));
  t = performance.now();
  await ann.phone.publish('did:zq:' + '12'.repeat(16), new Uint8Array(480).fill(n));
  pub.push(performance.now() - t);
  while ((await ben.phone.heard()).length <= n);
  bare.push(performance.now() - t);
  t = performance.now();
  await ann.phone.auth();
  ping.push(performance.now() - t);
  t = performance.now();
  await ann.phone.devices();
  http.push(performance.now() - t);
  await new Promise(r => setTimeout(r, 20));
}
for (const [name, list] of Object.entries({ times, bare, pub, ping, http })) {
  list.splice(0, 20);
  list.sort((a, b) => a - b);
  console.log(name, 'median', list[30]!.toFixed(1), 'p10', list[6]!.toFixed(1), 'p90', list[54]!.toFixed(1));
}
await ann.phone.remove(); await ben.phone.remove(); await network.stop();
process.exit(0);
