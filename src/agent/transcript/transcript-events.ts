/**
 * What an agent reports of its turn, one JSON object per line of `events.jsonl`. Events of an item
 * belong together by its id, and each carries the whole item as it is by then.
 */
export type TranscriptEvent =
  | { readonly type: 'thread.started'; readonly thread_id: string }
  | { readonly type: 'turn.started' }
  | { readonly type: ItemEventType; readonly item: TranscriptItem }
  /** The turn goes on: notices that the model is out of reach come in this way. */
  | { readonly type: 'error'; readonly message: string; readonly usage?: TokenUsage }
  | { readonly type: 'turn.completed'; readonly usage: TokenUsage }
  | {
      readonly type: 'turn.failed';
      readonly error: { readonly message: string };
      readonly usage?: TokenUsage;
    };

export type ItemEventType = 'item.started' | 'item.updated' | 'item.completed';

/**
 * `agent_message`, `reasoning`, `command_execution`, `mcp_tool_call`, `file_change`,
 * `collab_tool_call`, `web_search`, `tool_call` and `error`, each with members of its own.
 */
export interface TranscriptItem {
  readonly type: string;
  readonly id?: string;
  /** `in_progress`, `completed` or `failed`. */
  readonly status?: string;
  readonly [member: string]: unknown;
}

export interface TokenUsage {
  readonly input_tokens: number;
  readonly cached_input_tokens: number;
  readonly output_tokens: number;
  readonly output_tokens_details?: { readonly reasoning_tokens: number };
}

/** How full the model's context is. */
export interface TokenUsageInfo {
  readonly total_token_usage: TokenCounts;
  readonly last_token_usage?: TokenCounts;
  readonly model_context_window?: number;
}

export interface TokenCounts {
  readonly input_tokens: number;
  readonly cached_input_tokens: number;
  readonly output_tokens: number;
  readonly reasoning_output_tokens: number;
  readonly total_tokens: number;
}

/** What a translator of an agent's output gives for it. */
export interface EventEntry {
  readonly event: TranscriptEvent;
  /** Only for those who watch: a later event that is stored says the same. */
  readonly ephemeral: boolean;
}
