import { once } from 'node:events';
import { setGlobalProxyFromEnv } from 'node:http';
import { parseArgs } from 'node:util';
import { codeOf, failure, messageOf } from '#base/failure';
import { readNumber } from '#base/read-number';
import { serve } from './server.ts';

const stopping = new AbortController();
const { signal } = stopping;
const isStopped = failure('E_STOPPED', 'Stopped by the user');
// npm passes on what the terminal has sent already, so a second signal says nothing new
for (const name of ['SIGINT', 'SIGTERM']) process.on(name, () => stopping.abort(isStopped));

try {
  const { positionals, values } = parseArgs({
    allowPositionals: true,
    options: { port: { type: 'string' } },
  });
  takeProxy(process.env);
  const port = readNumber(values.port) ?? undefined;
  const host = await serve({ directory: positionals[0], port, signal });
  console.log(`Sylvent 研究工作台：${host.url}`);
  console.log(`研究仓库：${host.studio.space.directory}`);
  if (!signal.aborted) await once(signal, 'abort');
  await host.stop();
} catch (error) {
  if (codeOf(error) !== 'E_STOPPED') {
    console.error(codeOf(error) ? messageOf(error) : error);
    process.exitCode = 1;
  }
}
// What was broken off, such as an upload, still takes back what it wrote
setTimeout(() => process.exit(), 3000).unref();

/** Our own requests take the proxy of the programs that we start, and none within this computer. */
function takeProxy(environment: NodeJS.ProcessEnv): void {
  if (!environment.no_proxy) environment.NO_PROXY ||= 'localhost,127.0.0.1,::1';
  try {
    setGlobalProxyFromEnv(environment);
  } catch (error) {
    console.warn(`代理设置无法使用：${messageOf(error)}`);
  }
}
