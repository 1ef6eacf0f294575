import { parseObject } from '#base/parse-object';
import type { Activity } from '#rules/presentation/transcript-view';
import { type Payload, type SessionRecord, textOf } from './session-record.ts';

export interface ActivityPlace {
  readonly prefix: string;
  /** Of the record in its log. */
  readonly position: number;
  find(id: string): Activity | undefined;
}

/** What a record tells of the use of a tool: the activity as it is from then on. */
export function readActivity(
  { payload }: SessionRecord,
  { prefix, position, find }: ActivityPlace,
): Activity | null {
  const { type, item } = payload;
  const id = `${prefix}${payload.call_id ?? item?.id}`;
  const call = find(id);
  switch (type) {
    case 'function_call':
    case 'custom_tool_call':
      // of the tools of a server there are records that say more, once they have answered
      return String(payload.namespace).startsWith('mcp__') ? null : startCall(id, payload);
    case 'function_call_output':
    case 'custom_tool_call_output':
      return call?.status === 'in_progress' ? endCall(call, textOf(payload.output)) : null;
    case 'web_search_call': {
      const { action } = payload;
      return { id: `${prefix}w${position}`, type: 'web_search', action, status: 'completed' };
    }
    case 'exec_command_end':
      return endCommand(id, { ended: payload, call });
    case 'mcp_tool_call_end': {
      const { Ok: result, Err: error } = payload.result ?? {};
      return endToolCall(id, { ...payload.invocation, result, error });
    }
    case 'item_completed': // stands for the two above in newer logs
      if (item?.type === 'CommandExecution') return endCommand(id, { ended: item, call });
      return item?.type === 'McpToolCall' ? endToolCall(id, item) : null;
    default:
      return null;
  }
}

function startCall(id: string, { name, arguments: args, input }: Payload): Activity {
  if (name !== 'exec_command') {
    return { id, type: 'tool_call', tool: name, input: input ?? args, status: 'in_progress' };
  }
  const command = parseObject(args)?.cmd ?? args;
  const nothing = { aggregated_output: '', exit_code: null };
  return { id, type: 'command_execution', command, ...nothing, status: 'in_progress' };
}

/** Of a command the model is given a report, with what it printed at the end. */
function endCall(call: Activity, output: string): Activity {
  if (call.type !== 'command_execution') return { ...call, output, status: 'completed' };
  const [, exitCode] = /Process exited with code (-?\d+)/.exec(output) ?? [];
  const [, printed] = /^Output:\n?(.*)/ms.exec(output) ?? [];
  return {
    ...call,
    aggregated_output: printed ?? output,
    exit_code: exitCode ? Number(exitCode) : null,
    status: Number(exitCode ?? 0) === 0 ? 'completed' : 'failed',
  };
}

/** The call has the command as the model wrote it, without the shell around it. */
function endCommand(
  id: string,
  { ended, call }: { ended: Payload; call: Activity | undefined },
): Activity {
  const { command, aggregated_output, stdout = '', stderr = '', exit_code } = ended;
  return {
    id,
    type: 'command_execution',
    command: call?.command ?? [command].flat().join(' '),
    aggregated_output: aggregated_output ?? stdout + stderr,
    exit_code,
    status: exit_code === 0 ? 'completed' : 'failed',
  };
}

function endToolCall(id: string, ended: Payload): Activity {
  const { server, tool, arguments: args, result = null, error } = ended;
  return {
    id,
    type: 'mcp_tool_call',
    server,
    tool,
    arguments: args,
    result,
    error: error ? { message: error.message ?? textOf(error) } : null,
    status: result && !result.isError ? 'completed' : 'failed',
  };
}
