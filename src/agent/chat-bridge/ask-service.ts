import { readApiJson, responseIssue } from '#config/api-response';
import { invalidRequest, upstreamFailure } from './failures.ts';
import { type ChatRequest, chatRequest } from './request.ts';
import type { Upstream } from './upstream.ts';

interface Asked {
  readonly converted: ChatRequest;
  readonly answer: Response;
}

/** Services and models that have refused images; they are never sent any again. */
const textOnlyModels = new Set<string>();

/** Hands on what the agent asks. A service that refuses the images in it is asked again without. */
export async function askService(upstream: Upstream, body: Buffer): Promise<Asked> {
  const { key, converted } = convert(upstream, body);
  const answer = await post(upstream, converted);
  if (answer.ok) return { converted, answer };
  const refusal = await readApiJson(answer).catch(({ raw }) => {
    throw refused(upstream, answer, raw);
  });
  const mayMeanImages = converted.hasImages && [400, 422].includes(answer.status);
  if (!mayMeanImages || !isAboutImages(refusal.text)) throw refused(upstream, answer);
  textOnlyModels.add(key);
  return askService(upstream, body);
}

function convert(upstream: Upstream, body: Buffer) {
  try {
    const request = JSON.parse(body.toString() || '{}');
    const key = `${upstream.baseUrl}\0${request.model ?? ''}`;
    return { key, converted: chatRequest(request, { stripImages: textOnlyModels.has(key) }) };
  } catch (cause) {
    throw invalidRequest('请求内容不是有效的 Responses JSON。', { cause });
  }
}

async function post(upstream: Upstream, { request }: ChatRequest): Promise<Response> {
  const headers = { accept: 'text/event-stream' };
  const body = JSON.stringify(request);
  try {
    return await upstream.send('/chat/completions', { method: 'POST', headers, body });
  } catch (cause) {
    throw upstreamFailure(upstream.diagnose(responseIssue('connect', undefined, { cause })));
  }
}

function refused(upstream: Upstream, answer: Response, raw?: string): Error {
  const status = answer.status === 500 ? 502 : answer.status; // 500 has a text of the agent's own
  return upstreamFailure(upstream.diagnose(responseIssue('http', raw), answer), status);
}

/** Words that stand in this order in what services say then. */
const complaints = [
  ['image'],
  ['vision'],
  ['multimodal'],
  ['content', 'string'],
  ['invalid', 'type', 'array'],
];

function isAboutImages(refusal: string): boolean {
  const text = refusal.toLowerCase();
  return complaints.some((words) => {
    let end = 0;
    return words.every((word) => {
      const at = text.indexOf(word, end);
      end = at + word.length;
      return at >= 0;
    });
  });
}
