import { resolve } from 'node:path';
import { buildTurnSandboxPolicy, sandboxMode, type TurnLimits } from './turn-sandbox-policy.ts';

export interface SessionOptions extends TurnLimits {
  /** How the program's caller introduces itself. */
  readonly clientInfo: { readonly name: string; readonly title: string; readonly version: string };
  readonly prompt?: string;
  readonly developerInstructions?: string;
  readonly model?: string | null;
  readonly effort?: string;
  readonly images?: readonly string[];
  /** The thread to go on with. */
  readonly resumeSessionId?: string | null;
}

/** The lines that are written to the app server for one turn. */
export class TurnRequests {
  /** Where reads cannot be denied, every turn has a thread of its own. */
  readonly resumedThread: string | null;
  readonly #options: SessionOptions;
  readonly #common: object;
  #lastId = 10; // below it the three that open a turn

  constructor(options: SessionOptions) {
    const { canDenyRead = true, resumeSessionId, model } = options;
    this.#options = options;
    this.resumedThread = (canDenyRead && resumeSessionId?.trim()) || null;
    this.#common = {
      approvalPolicy: 'never',
      model: model && model !== 'default' ? model : undefined,
    };
  }

  initialize(): string {
    const { clientInfo } = this.#options;
    return toLine({ id: 1, method: 'initialize', params: { clientInfo, capabilities: null } });
  }

  /**
   * Where to work is told with the turn: a folder named here Codex trusts from then on, and runs,
   * outside of its sandbox, whatever the settings in that folder name.
   */
  openThread(): string[] {
    const { developerInstructions } = this.#options;
    const request = this.resumedThread
      ? {
          method: 'thread/resume',
          params: { ...this.#common, threadId: this.resumedThread, excludeTurns: true },
        }
      : {
          method: 'thread/start',
          params: {
            ...this.#common,
            developerInstructions: developerInstructions?.trim() || undefined,
            sandbox: sandboxMode(this.#options),
          },
        };
    return [toLine({ method: 'initialized' }), toLine({ id: 2, ...request })];
  }

  startTurn(threadId: string | null): string {
    const { workspace, prompt = '', images = [], effort } = this.#options;
    const params = {
      ...this.#common,
      threadId,
      cwd: resolve(workspace),
      input: [
        ...images.map((path) => ({ type: 'localImage', path: resolve(path) })),
        { type: 'text', text: prompt, text_elements: [] },
      ],
      effort: effort || undefined,
      sandboxPolicy: buildTurnSandboxPolicy(this.#options),
    };
    return toLine({ id: 3, method: 'turn/start', params });
  }

  interrupt(params: { readonly threadId: string; readonly turnId: string }): string {
    this.#lastId += 1;
    return toLine({ id: this.#lastId, method: 'turn/interrupt', params });
  }

  /** Nobody can be asked during a turn, but the program waits for an answer. */
  refuse(id: unknown): string {
    return toLine({ id, error: { code: -32601, message: 'Unsupported client request' } });
  }
}

/** Members that are undefined are not sent. */
function toLine(message: object): string {
  return `${JSON.stringify(message)}\n`;
}
