/** Arguments that set one thing for Codex. It reads TOML, and for these values JSON is TOML. */
export function codexSetting(
  key: string,
  value: string | number | boolean | readonly string[],
): string[] {
  return ['--config', `${key}=${JSON.stringify(value)}`];
}

/** Sylvent brings the agent's tools: Codex is not to look for apps and plugins of its own. */
export const withoutExtensions = [
  ...codexSetting('features.apps', false),
  ...codexSetting('features.plugins', false),
];

/** Keeps what was written for the user's other agents out of the research. */
export const withoutInstructions = [
  ...codexSetting('project_doc_max_bytes', 0),
  ...codexSetting('skills.include_instructions', false),
];
