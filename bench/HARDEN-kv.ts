import '/work/main/scripts/node-variants.ts';
const { keyValue } = await import('@/platform/key-value');
const time = async (name: string, f: (n: number) => Promise<unknown>) => { const v: number[] = []; for (let n = 0; n < 300; n++) { const t = performance.now(); await f(n); v.push(performance.now() - t); await new Promise(r => setTimeout(r, 5)); } v.sort((a, b) => a - b); console.log(name, v[150]!.toFixed(2), v[270]!.toFixed(2)); };
await time('set', (n) => keyValue.setItem('x', `${n}`));
await time('set new', (n) => keyValue.setItem('x' + n, `${n}`));
await time('get', () => keyValue.getItem('x'));
process.exit(0);
