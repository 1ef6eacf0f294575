import { setImmediate as nextTurn } from 'node:timers/promises';
import { eventFrame, events } from '#base/event-stream';
import { apiMediaType } from '#config/api-diagnostics';
import { readApiJson, responseIssue } from '#config/api-response';
import { type ChatChunk, chatChunk } from './chat-chunk.ts';

/**
 * Reads a service's answer, in pieces or whole. What is no answer is thrown as an issue. Whatever
 * follows the answer is left to the caller.
 */
export async function* readAnswer(answer: Response): AsyncGenerator<ChatChunk> {
  if (apiMediaType(answer) !== 'text/event-stream') {
    const { body, text } = await readApiJson(answer);
    yield chatChunk(body, { reason: 'shape', raw: text });
    return;
  }
  let stray: string | undefined;
  let hasData = false;
  let isFinished = false;
  let frames = 0;
  for await (const frame of events(received(answer))) {
    if (++frames % 100 === 0) await nextTurn(); // an answer that comes at once holds up nobody
    const { data, isUnexpected } = eventFrame(frame);
    if (data.trim() === '[DONE]') {
      isFinished = true;
      break;
    }
    if (data) {
      const chunk = chatChunk(parseData(data, frame), { reason: 'streamShape', raw: frame });
      yield chunk;
      hasData = true;
      isFinished ||= !!chunk.choices?.some(({ finish_reason }) => finish_reason);
    } else {
      if (isUnexpected) stray ??= frame;
      yield {}; // a service that is busy sends comments for minutes
    }
  }
  if (!hasData && stray) throw responseIssue('streamJson', stray);
  if (!isFinished) throw responseIssue('streamEnd');
}

async function* received({ body }: Response): AsyncGenerator<Uint8Array> {
  try {
    yield* body?.values({ preventCancel: true }) ?? [];
  } catch (cause) {
    throw responseIssue('streamRead', undefined, { cause });
  }
}

function parseData(data: string, raw: string): unknown {
  try {
    return JSON.parse(data);
  } catch {
    throw responseIssue('streamJson', raw);
  }
}
