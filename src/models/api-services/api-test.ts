/*
 * Tests a model service in two steps: it asks for the list of models, then puts a tiny question to
 * one model over one wire or, for detection, over two. The form's input is first completed from
 * the saved service; an unusable address or key throws there, before any request. From then on
 * failures are kept as values, so one failing step doesn't hide the result of the other. The
 * outcome goes back to the caller, and a shorter record of it stays in the module for later
 * reading.
 */
import type { ApiTestRequest, ApiTestResult, FailedStep } from '#api/api-test';
import { failure } from '#base/failure';
import type { Settings } from '#config/setting-keys';
import type { Environment } from '#config/user-paths';
import { type ApiWire, isHttpAddress } from '#rules/models/api-services';
import { providerFor } from '#rules/models/model-providers';
import { askModel } from './ask-model.ts';
import { callService, type ServiceAccess, type ServiceFailure } from './call-service.ts';
import { explainFailure } from './explain-failure.ts';
import { assertKey, serviceKeyOf } from './service-keys.ts';

interface TestOptions {
  readonly settings: Settings;
  readonly input: ApiTestRequest;
}

/** Whether a service lists its models, and whether one of them answers. */
export async function testApi(
  environment: Environment,
  { settings, input }: TestOptions,
): Promise<ApiTestResult> {
  const { access, wire, model } = await readRequest(environment, { settings, input });
  const { baseUrl } = access;
  const listing = await attempt(callService(access, '/models'));
  const wires: readonly ApiWire[] = input.autoDetect ? ['responses', 'chat'] : [wire];
  const replies = model ? await tryWires(access, { wires, model }) : [];
  // The attempts end with the first success, so the last one decides: a failure on Responses
  // followed by success on Chat Completions counts as ok.
  const lastFailure = replies.at(-1)?.failure;
  // Steps that succeeded add nothing to raw. The origin drops the path and query of the address.
  lastTest = {
    at: new Date().toISOString(),
    baseUrl: new URL(baseUrl).origin,
    raw: [listing, ...replies].flatMap(({ failure }) => failure?.message ?? []),
  };
  // The detection is spread last so that a detected wire replaces the one from the request.
  // Without autoDetect the spread adds nothing.
  return {
    baseUrl,
    wire,
    models: listing.failure
      ? describeFailure(listing.failure, baseUrl)
      : { ok: true, count: listing.answer.data.length },
    responses: model
      ? { model, ...(lastFailure ? describeFailure(lastFailure, baseUrl) : { ok: true }) }
      : { ok: false, skipped: true, error: '还没添加模型，添加后再测对话接口。' },
    ...(input.autoDetect && describeDetection(replies)),
  };
}

export interface ConnectionTest {
  readonly at: string;
  /** The origin alone. */
  readonly baseUrl: string;
  /** What went wrong, without anything that the service said. */
  readonly raw: readonly string[];
}

/**
 * Shared by the whole process: each finished test overwrites it, and a request that was turned
 * down for its input leaves it as it was.
 */
let lastTest: ConnectionTest | null = null;

/** The last one of this process. */
export function lastConnectionTest(): ConnectionTest | null {
  return lastTest;
}

/**
 * What the form holds goes before what is saved. Empty texts count as absent, so a cleared field
 * falls back to the saved value.
 */
async function readRequest(environment: Environment, { settings, input }: TestOptions) {
  const saved = settings['connection.services'].find(({ id }) => id === input.id);
  const baseUrl = input.baseUrl?.trim() || saved?.baseUrl;
  if (!isHttpAddress(baseUrl)) throw failure('E_INPUT', '接口地址需要是 http(s) 地址。');
  const keyId = input.keyId || saved?.defaultKey;
  // A key typed into the form is used without looking at the stored ones, which are read only for
  // a saved service.
  const key =
    input.key?.trim() || (saved && (await serviceKeyOf(environment, { id: saved.id, keyId })));
  if (!key) throw failure('E_INPUT', '还没有 API 密钥。');
  // The key may come straight from the form, without the check made on saving, and it has to fit
  // into a header.
  assertKey(key);
  return {
    access: { baseUrl, key },
    wire: input.wire ?? saved?.wire ?? providerFor(baseUrl)?.wire ?? 'responses',
    model: input.model || saved?.models[0],
  };
}

interface Attempt<Answer = unknown> {
  readonly answer?: Answer;
  readonly failure?: ServiceFailure;
}

/**
 * Turns a rejection into a value, so the promise returned here fulfils either way. Callers look at
 * failure, as an answer may be empty.
 */
function attempt<Answer>(call: Promise<Answer>): Promise<Attempt<Answer>> {
  return call.then(
    (answer) => ({ answer }),
    (failure) => ({ failure }),
  );
}

interface Reply extends Attempt {
  readonly wire: ApiWire;
}

/** One after the other, until the service answers, or refuses in a way that no wire would change. */
async function tryWires(
  access: ServiceAccess,
  { wires, model }: { wires: readonly ApiWire[]; model: string },
): Promise<Reply[]> {
  const replies: Reply[] = [];
  for (const wire of wires) {
    const question = { wire, model, input: '只回复：好', maxTokens: 16 };
    // The text of the answer is dropped: a reply of the right shape passes even if it is empty.
    const { failure } = await attempt(askModel(access, question));
    replies.push({ wire, failure });
    const { reason, status = 0 } = failure?.diagnostic ?? {};
    // Without a connection, or with a key that is refused, the next wire would meet the same end.
    // Other failures, such as a 404 for a path that isn't there, go on to it.
    if (!failure || reason === 'connect' || [401, 403].includes(status)) break;
  }
  return replies;
}

function describeFailure(failure: ServiceFailure, baseUrl: string): FailedStep {
  const { responsePreview } = failure;
  return { ok: false, error: explainFailure(failure, baseUrl), responsePreview };
}

const wireNames = { responses: 'Responses', chat: 'Chat Completions' };

/**
 * With Responses failing and Chat Completions answering, attempts has two entries and wire is
 * "chat". If none answered, wire is left out, and the caller's own value stands.
 */
function describeDetection(replies: readonly Reply[]) {
  const spoken = replies.find(({ failure }) => !failure)?.wire;
  return {
    attempts: replies.map(({ wire, failure }) => `${wireNames[wire]} ${failure ? '未' : ''}通过`),
    ...(spoken && { wire: spoken, detectedWire: spoken }),
  };
}
