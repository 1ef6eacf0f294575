import { scriptRuntimeFlag } from '#core/launch';
import { codexSetting } from './setting.ts';

/** The script file of each server of tools that an agent is given. */
export type McpServerScripts = Readonly<Partial<Record<keyof typeof mcpServers, string>>>;

/** Codex hands a server only the variables that are named, with the values that it has itself. */
export const mcpServers = {
  canvas: {
    variables: [
      'SYLVENT_CANVAS_URL',
      'SYLVENT_CANVAS_TOKEN',
      'SYLVENT_CANVAS_TEMPORARY',
      'SYLVENT_CANVAS_MANUSCRIPT',
      'SYLVENT_CANVAS_PAPER_RESUME',
      'SYLVENT_CANVAS_PLUGINS',
      'SYLVENT_CANVAS_BROWSER',
      'SYLVENT_CANVAS_SSH',
      'SYLVENT_CANVAS_WIN_DIAG',
      'SYLVENT_CANVAS_EXTERNAL_REFS',
      'SYLVENT_WEB',
    ],
    timeoutSeconds: 1210, // a whole paper is read in 3 minutes and corrected in up to 15
  },
  compute: {
    variables: ['SYLVENT_COMPUTE_URL', 'SYLVENT_COMPUTE_TOKEN'],
    timeoutSeconds: 1900, // a remote command may run for 30 minutes, and files are moved besides
  },
} as const;

/** Lets Codex start the servers, wait for them, and call their tools without asking. */
export function mcpServerArgs(scripts: McpServerScripts): string[] {
  return Object.entries(scripts).flatMap(([name, script]) => {
    const { variables, timeoutSeconds } = mcpServers[name as keyof McpServerScripts];
    const settings = {
      command: process.execPath,
      args: [script],
      env_vars: [...variables, ...Object.keys(scriptRuntimeFlag())],
      required: true,
      default_tools_approval_mode: 'approve',
      tool_timeout_sec: timeoutSeconds,
    };
    return Object.entries(settings).flatMap(([key, value]) =>
      codexSetting(`mcp_servers.${name}.${key}`, value),
    );
  });
}
