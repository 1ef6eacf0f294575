import type { TranscriptItem } from '#agent/transcript/transcript-events';

/** An item as Codex sends it; its type says which members it has. */
export interface ThreadItem {
  readonly type?: string;
  readonly id?: string;
  // biome-ignore lint/suspicious/noExplicitAny: the members are passed on as they come
  readonly [member: string]: any;
}

/** What the transcript shows of an item, if anything; `open` is what was streamed of it. */
export function translateThreadItem(
  item: ThreadItem,
  open: ThreadItem = {},
): TranscriptItem | null {
  const { id, type } = item;
  const status = statuses.get(item.status) ?? item.status ?? 'in_progress';
  switch (type) {
    case 'agentMessage': {
      const { phase = open.phase } = item;
      return { id, type: 'agent_message', text: item.text || open.text || '', phase };
    }
    case 'reasoning':
      return { id, type: 'reasoning', text: reasoningText(item) || reasoningText(open) };
    case 'commandExecution':
      return {
        id,
        type: 'command_execution',
        command: item.command ?? open.command ?? '',
        cwd: item.cwd ?? undefined,
        status,
        aggregated_output: (item.aggregatedOutput ?? open.aggregatedOutput)?.toString(),
        exit_code: item.exitCode ?? undefined,
      };
    case 'mcpToolCall': {
      const { server = '', tool = '', arguments: input, result, error } = item;
      const outcome = { result: result ?? undefined, error: error ?? undefined };
      return { id, type: 'mcp_tool_call', server, tool, status, arguments: input, ...outcome };
    }
    case 'fileChange':
      return { id, type: 'file_change', changes: item.changes ?? [], status };
    case 'collabAgentToolCall':
      return {
        id,
        type: 'collab_tool_call',
        tool: collabTools.get(item.tool) ?? item.tool ?? 'collab',
        status,
        sender_thread_id: item.senderThreadId,
        receiver_thread_ids: item.receiverThreadIds,
        prompt: item.prompt ?? undefined,
        agents_states: item.agentsStates,
      };
    case 'webSearch': {
      const { startedAtMs, completedAtMs, ...search } = item;
      return { ...search, type: 'web_search' };
    }
    case 'dynamicToolCall': {
      const { namespace, tool = 'tool', arguments: input } = item;
      const name = namespace ? `${namespace}/${tool}` : tool;
      const text = typeof input === 'string' ? input : JSON.stringify(input);
      return { id, type: 'tool_call', tool: name, input: text, status };
    }
    case 'imageView':
      return {
        id,
        type: 'tool_call',
        tool: 'view_image',
        input: item.path ?? '',
        status: 'completed',
      };
    default:
      return null;
  }
}

const statuses = new Map([
  ['inProgress', 'in_progress'],
  ['declined', 'failed'],
  ['interrupted', 'failed'],
]);

const collabTools = new Map([
  ['spawnAgent', 'spawn_agent'],
  ['sendInput', 'send_input'],
  ['resumeAgent', 'resume_agent'],
  ['closeAgent', 'close_agent'],
  ['sendMessage', 'send_message'],
  ['followupTask', 'followup_task'],
  ['interruptAgent', 'interrupt_agent'],
  ['listAgents', 'list_agents'],
]);

/** A list, or what a list would have at each place. */
export type TextParts = Readonly<Record<number, string>>;

/** A summary is meant to be read; where there is none, the thoughts themselves. */
function reasoningText({ summary, content }: ThreadItem): string {
  return joinParts(summary) || joinParts(content);
}

/** By `+`, which copies nothing: this is done for every piece that comes. */
function joinParts(parts: TextParts | null | undefined): string {
  const texts = Object.values(parts ?? {}).filter(Boolean);
  return texts.reduce((joined, text) => (joined ? `${joined}\n\n${text}` : text), '');
}
