import { mkdir, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { AgentHome } from '#stand-ins/agent-home';
import type { ModelService } from '#stand-ins/model-service';

/** Signs the real Codex in to an account whose service is on this computer. */
export async function signInToChatgpt(
  home: AgentHome,
  { url }: Pick<ModelService, 'url'>,
): Promise<void> {
  const settings = ['openai_base_url', 'chatgpt_base_url'].map((key) => `${key} = "${url}"\n`);
  await write(home.path('codex/config.toml'), settings.join(''));
  const tokens = { id_token: token, access_token: token, refresh_token: 'r', account_id: 'a' };
  const signIn = { auth_mode: 'chatgpt', tokens, last_refresh: new Date() };
  await write(home.path('codex/auth.json'), JSON.stringify(signIn));
}

/** The models of such an account, with as little as Codex accepts. */
export function chatgptModels(...slugs: readonly string[]): object {
  return {
    models: slugs.map((slug) => ({
      slug,
      display_name: slug,
      base_instructions: 'You help with research.',
      priority: 1,
      visibility: 'list',
      supported_in_api: true,
      supported_reasoning_levels: [],
      shell_type: 'unified_exec',
      support_verbosity: false,
      truncation_policy: { mode: 'tokens', limit: 10_000 },
      experimental_supported_tools: [],
    })),
  };
}

/** Of nobody: it says when it ends, and nobody checks who signed it. */
const token = ['{"alg":"none"}', `{"exp":${2 ** 32}}`, 'signature']
  .map((part) => Buffer.from(part).toString('base64url'))
  .join('.');

async function write(file: string, text: string): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, text);
}
