/*
 * Sends Responses requests through the chat bridge and checks what the agent gets back and what
 * reaches the service behind it. The first tests give the bridge a `fetch` that returns one
 * prepared answer; the later ones let it talk to a local `ModelService` that records its requests,
 * and the last runs Codex itself against that pair. `ask` turns an answer into either an error
 * with its status or a list of events, since a failure can arrive in both forms. Bridges and
 * services are closed by hooks that are registered as soon as they exist, so a failing test leaves
 * none running.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { brotliCompressSync, gzipSync, zstdCompressSync } from 'node:zlib';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { eventFrame } from '#base/event-stream';
import { readBridgeDiagnostic } from '#config/api-diagnostics';
import { connectTo, createAgentHome } from '#stand-ins/agent-home';
import {
  ModelService,
  pauses,
  refuses,
  runs,
  says,
  thinks,
  writes,
} from '#stand-ins/model-service';
import { runProgram } from '#system/run-program';
import { createChatBridge, takeChatResponsePreview } from './chat-bridge.ts';
import { cliCommand } from './codex/program.ts';

/**
 * The key occurs again in the page below, where it has to be blanked out of the preview.
 */
const authorization = 'Bearer secret-key';

/** What the agent is answered: a status with an error, or the events of a reply. */
async function ask(url: string, { headers, ...request }: RequestInit = {}) {
  // Headers are merged with the authorization, while the rest of `request` comes last and so may
  // replace the body.
  const answer = await fetch(`${url}/responses`, {
    method: 'POST',
    headers: { authorization, ...headers },
    body: '{}',
    ...request,
  });
  const text = await answer.text();
  if (!answer.ok) return { status: answer.status, ...JSON.parse(text) };
  // A blank line ends each event, so the split leaves an empty piece at the end, which is dropped.
  const frames = text.split('\n\n').filter(Boolean);
  return { status: 200, events: frames.map((frame) => JSON.parse(eventFrame(frame).data)) };
}

async function startBridge() {
  const service = await ModelService.start();
  onTestFinished(() => service.stop());
  const bridge = createChatBridge();
  onTestFinished(() => bridge.close());
  return { service, bridge };
}

describe('a service answers with', () => {
  const said = 'data: {"choices":[{"delta":{"content":"Hi"}}]}\n\n';
  // Has no blank line after it, so a row that ends here tests that the bridge still reads an event
  // cut off by the end of the stream.
  const last = 'data: {"choices":[{"delta":{},"finish_reason":"stop"}]}';
  const stream = 'text/event-stream; charset=utf-8';
  // Both the key and the query of the address must vanish from the preview; the text around them
  // stays.
  const page = '<p>Signed in with secret-key, see https://a.test/?q=1';
  const safePage = '<p>Signed in with [已隐去], see https://a.test/?[已隐去]';

  test.each([
    ['a reply without the last mark', stream, `${said}${last}`],
    ['a reply and its figures', stream, `: hi\n\n${said}${last}\n\ndata: {"usage":{}}\n\n`],
    [
      'half a character',
      stream,
      `data: {"choices":[{"delta":{"content":"Hi\\ud83d"}}]}\n\n${last}`,
      'Hi\ufffd',
    ],
    ['a mark in place of the reason', stream, `<p>\n\n${said}data: [DONE]\n\ndata: {`],
    ['a whole reply', 'application/json', '{"choices":[{"message":{"content":"Hi"}}]}'],
  ])('%s: the agent has it', async (_, type, body, text = 'Hi') => {
    const { events } = await answerWith(new Response(body, { headers: { 'content-type': type } }));
    // The last event carries the whole response, so the text is checked there and not pieced
    // together from the deltas.
    expect(events.at(-1).response.output).toMatchObject([{ content: [{ text }] }]);
  });

  // Each row gives the reason that the agent must be told and, where there is one, the preview.
  // "Half a reply" has text but neither a finish reason nor [DONE], so it may not pass for a
  // complete answer.
  test.each([
    ['a page', 'text/html', page, 'json', safePage],
    ['JSON of another kind', 'application/json', '{"usage":{}}', 'shape', '{"usage":{}}'],
    ['an error on the way', stream, `${said}data: {"error":{}}\n\n`, 'rejected'],
    [
      'an event of another kind',
      stream,
      `${said}data: {"a":1}\n\n`,
      'streamShape',
      'data: {"a":1}',
    ],
    ['an event that is no JSON', stream, 'data: {\n\n', 'streamJson', 'data: {'],
    ['a page in a stream', stream, `: hi\n\n${page}\n\n`, 'streamJson', safePage],
    ['half a reply', stream, said, 'streamEnd'],
    ['a choice that is none', stream, 'data: {"choices":[null]}\n\n', 'translate'],
  ])('%s: the agent is told what went wrong', async (_, type, body, reason, preview?: string) => {
    // The service answered with 200, so `ask` returns events and the failure stands in the last of
    // them.
    const { events } = await answerWith(new Response(body, { headers: { 'content-type': type } }));
    const { type: end, response } = events.at(-1);
    expect(end).toBe('response.failed');
    expect(diagnose(response.error)).toEqual({ reason, preview });
  });

  test.each([
    [401, page, 401, safePage],
    [429, '{"error":{"message":"Slow down"}}', 429, undefined],
    [500, '{}', 502, undefined], // for 500 the agent would show a text of its own
  ])('status %i: the agent gets it', async (status, body, told, preview) => {
    // Here the service itself refuses, so the agent gets a plain error with a status instead of a
    // stream.
    const answer = await answerWith(new Response(body, { status }));
    expect(answer).toMatchObject({ status: told, error: { type: 'upstream_error' } });
    expect(diagnose(answer.error)).toEqual({ reason: 'http', preview });
  });

  // The given `fetch` never uses the network, so the address is only a name. A response body can
  // be read once, so each call needs a new response.
  async function answerWith(response: Response) {
    const bridge = createChatBridge({ fetch: async () => response });
    onTestFinished(() => bridge.close());
    return ask(await bridge.url('https://models.test/v1'));
  }

  // Reads the reason out of the error message, and with the id found there the preview. Taking a
  // preview uses it up, so the second take must find nothing.
  function diagnose({ message }: { message: string }) {
    const { reason, previewId = '' } = readBridgeDiagnostic(message) ?? {};
    const preview = takeChatResponsePreview(previewId)?.text;
    expect(takeChatResponsePreview(previewId)).toBeUndefined();
    return { reason, preview };
  }
});

test('nobody answers', async () => {
  const { service, bridge } = await startBridge();
  const url = await bridge.url(service.url);
  // The address was handed out while the service ran, so the bridge knows it but finds the port
  // closed. The hook from `startBridge` stops the service once more afterwards.
  await service.stop();
  const { status, error } = await ask(url);
  expect(status).toBe(502);
  expect(readBridgeDiagnostic(error.message)).toMatchObject({
    reason: 'connect',
    networkCode: 'ECONNREFUSED',
  });
  // The list of models is answered with a readable message, not with the diagnostic that a failed
  // reply carries.
  const models = await fetch(`${url}/models`);
  const refusal = { type: 'upstream_error', message: '连不上接口：ECONNREFUSED' };
  expect([models.status, await models.json()]).toEqual([502, { error: refusal }]);
});

test('requests are read however they are packed, and refused when they are none', async () => {
  const { service, bridge } = await startBridge();
  const url = await bridge.url(service.url);
  // The model name is not ASCII, so it arrives intact only if the unpacked bytes are read as
  // UTF-8.
  const body = Buffer.from('{"model":"模型"}');
  const send = (packed: Buffer<ArrayBuffer>, coding: string) =>
    ask(url, { body: packed, headers: { 'content-encoding': coding } });
  service.reply(says('Hi')).reply(says('Hi'));
  // Codings are listed in the order in which they were applied: gzip first, then Brotli around it.
  // The bridge has to undo them from the last to the first, and to accept capital letters.
  await send(brotliCompressSync(gzipSync(body)), 'gzip, BR');
  await send(zstdCompressSync(body), 'zstd');
  expect(service.requests.map((request) => request.body.model)).toEqual(['模型', '模型']);

  const refused = (status: number, message: string) => ({
    status,
    error: { type: 'invalid_request_error', message },
  });
  // An unknown coding is refused as unsupported with 415, while plain bytes that claim to be gzip
  // are a broken request and get 400.
  expect(await send(body, 'compress')).toEqual(refused(415, '不支持的请求压缩格式。'));
  expect(await send(body, 'gzip')).toEqual(refused(400, '请求解压失败，请检查压缩数据。'));
  // In turn: JSON that ends early, JSON that is no object, input that is no list, and a message
  // whose content is a number.
  for (const wrong of ['{', 'null', '{"input":"Hi"}', '{"input":[{"role":"user","content":1}]}']) {
    expect(await ask(url, { body: wrong })).toEqual(
      refused(400, '请求内容不是有效的 Responses JSON。'),
    );
  }
  // Still the two from above, so no refused request was passed on.
  expect(service.requests).toHaveLength(2);
});

test('each service has its address, and each observed run one of its own', async () => {
  const { service, bridge } = await startBridge();
  // Asked for at the same time, so the address must be shared even before the first call has
  // finished. Observed runs get separate ones although the service is the same.
  const [url, same, run, other] = await Promise.all([
    bridge.url(`${service.url}/`),
    bridge.url(`${service.url}/`),
    bridge.observe(service.url),
    bridge.observe(service.url),
  ]);
  expect(same).toBe(url);
  expect(new Set([url, run.url, other.url]).size).toBe(3);

  service.models = { data: [] };
  const models = await fetch(`${url}/models?page=1`, { headers: { authorization, cookie: 'a=b' } });
  expect(await models.json()).toEqual({ data: [] });
  const [request] = service.requests;
  expect(request).toMatchObject({ method: 'GET', path: '/v1/models', headers: { authorization } });
  // The key has to reach the service, but other headers of the agent, such as cookies, stay
  // behind.
  expect(request?.headers).not.toHaveProperty('cookie');

  run.close();
  // A closed run loses its address. The other two resemble a known address but have a longer or a
  // missing last part, so a comparison of beginnings alone would not do.
  for (const unknown of [run.url, url.replace('/v1', '/v1.evil.test'), url.replace('/v1', '')]) {
    const answer = await fetch(`${unknown}/models`);
    expect([answer.status, await answer.json()]).toEqual([
      404,
      { error: { message: '没有登记的接口' } },
    ]);
  }
});

// Both replies would hold the connection for another minute. In the first row the client gives up;
// in the second the error has already ended the reply for the agent, and the bridge has to hang up
// on its own.
test.each([
  ['when the agent leaves', [says('Well'), pauses(60_000)]],
  ['when it goes on after an error', [writes('data: {"error":{}}\n\n'), pauses(60_000)]],
])('a service is stopped %s', async (_, steps) => {
  const { service, bridge } = await startBridge();
  service.reply(...steps);
  // The abort makes `fetch` or the reading of the body reject, which is expected here and
  // therefore ignored.
  await ask(await bridge.url(service.url), { signal: AbortSignal.timeout(500) }).catch(() => {});
  const isAbandoned = () => service.requests[0]?.isAbandoned;
  // The service notices the closed connection a little later, so this polls, for far less time
  // than the pause lasts.
  await vi.waitFor(() => expect(isAbandoned()).toBe(true), { timeout: 5000 });
});

test('Codex works with a service that speaks Chat Completions', async () => {
  const { service, bridge } = await startBridge();
  const home = await createAgentHome();
  onTestFinished(() => home.remove());
  // An observed address also gives access to the usage of its run, which is read at the end.
  const { url, chatUsage } = await bridge.observe(service.url);
  const { config = [], env } = connectTo({ url });
  await mkdir(home.path('codex'));
  const pixel =
    'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
  await writeFile(home.path('pixel.png'), pixel, 'base64');
  // The replies are used up in order. The first refuses the picture, the second thinks, speaks and
  // asks for a command, and the third answers once the output of the command has been sent.
  service
    .reply(refuses(400, { error: { message: 'This model takes no image_url' } }))
    .reply(thinks('What is ', 'there?'), says('Let me ', 'look.'), runs('echo $((6 * 7))'))
    .reply(says('It is 42.'));

  const options = ['--json', '--skip-git-repo-check', '--image=pixel.png', '--model=chat-model'];
  // Codex wants the flag repeated for each setting.
  const settings = config.flatMap((line) => ['--config', line]);
  const { command, prefix } = cliCommand({});
  const args = [...prefix, 'exec', ...options, ...settings, 'How much?'];
  const printed = await runProgram(command, args, {
    cwd: home.directory,
    env: { ...home.environment, CODEX_HOME: home.path('codex'), ...env },
  });
  const events = printed
    .toString()
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line));
  const items = events.flatMap(({ type, item }) => (type === 'item.completed' ? item : []));
  // Items of type "error" are left out because only the course of the conversation matters. The
  // output 42 shows that the command really ran, since 6 * 7 is worked out by the shell.
  expect(items.filter(({ type }) => type !== 'error')).toMatchObject([
    { type: 'agent_message', text: 'Let me look.' },
    { type: 'command_execution', aggregated_output: '42\n' },
    { type: 'agent_message', text: 'It is 42.' },
  ]);

  const [refused, asked, followed] = service.requests.map(({ body }) => JSON.stringify(body));
  // The request after the refusal goes out without the picture, so a model that takes no images
  // still answers.
  expect([refused, asked].map((body) => body?.includes('data:image/png'))).toEqual([true, false]);
  // The thoughts came in two pieces and have to return to the service joined, along with the
  // output of the command.
  expect(followed).toContain('"reasoning_content":"What is there?"');
  const [{ thread_id }] = events;
  const { usage } = events.at(-1);
  // Usage is looked up by the thread from the first event and the input tokens that Codex reports
  // in the last. Of the 200 input tokens, 80 came from the cache.
  expect(chatUsage.read(thread_id, usage.input_tokens)).toEqual({
    cache: { inputTokens: 200, cachedInputTokens: 80 },
  });
});
