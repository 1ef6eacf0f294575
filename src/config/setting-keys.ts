import { validKeybindings } from '#rules/keyboard/keybindings';
import { languagePreferences, researchLanguages } from '#rules/languages/languages';
import { validMirrors } from '#rules/mirrors';
import { validCliAgents, validServices } from '#rules/models/api-services';
import { isValidEffortId } from '#rules/models/efforts';
import { isModelName } from '#rules/models/model-names';

export interface SettingRule<Value = unknown> {
  readonly default: Value;
  readonly check: (value: unknown) => value is Value;
  /** Whether a project may have a value of its own. */
  readonly project: boolean;
}

export const macroRegions = ['cn_mainland', 'apac', 'emea', 'americas'] as const;

/** How many next steps the agent is to propose, as its prompt says it. */
export const nextStepRanges = { few: '2–3', normal: '4–6', many: '6–8' } as const;

/** Every setting there is, in the order in which they are listed. An empty text means: automatic. */
export const settingKeys = {
  'connection.services': rule(Object.freeze([]), validServices),
  'connection.cliAgents': rule(Object.freeze({}), validCliAgents),
  'connection.remoteControl': toggle(false),
  'agent.model': perProject(rule('', isModelChoice)),
  'agent.effort': perProject(rule('', isValidEffortId)),
  'agent.webSearch': perProject(toggle(true)),
  'search.provider': oneOf(['', 'native', 'bocha', 'tavily', 'deepseek']),
  'agent.choices': perProject(toggle(true)),
  'agent.nextSteps': perProject(oneOf(['normal', 'few', 'many'])),
  'agent.language': perProject(oneOf(researchLanguages)),
  'agent.speechMode': oneOf(['', 'cloud', 'local']),
  'agent.holdToSpeak': toggle(true),
  'agent.literature': perProject(oneOf(['off', 'daily', 'weekly'])),
  'experiment.model': perProject(rule('', isModelChoice)),
  'experiment.effort': perProject(rule('', isValidEffortId)),
  'experiment.timeoutMinutes': perProject(rule(0, isTimeout)),
  'general.sendKey': oneOf(['enter', 'mod-enter']),
  'general.keybindings': rule(Object.freeze({}), validKeybindings),
  'general.language': oneOf(languagePreferences),
  'general.keepInBackground': toggle(true),
  'general.notify': toggle(false),
  'general.downloadSource': oneOf(['china', 'global']),
  'general.accountSite': oneOf(['', 'global', 'cn']),
  'general.region': rule('', isRegion),
  'general.mirrors': rule(Object.freeze({}), validMirrors),
  'general.onboardingCompleted': toggle(false),
  'paper.mineruMode': oneOf(['local', 'api']),
  'appearance.theme': oneOf(['system', 'light', 'dark']),
  'privacy.favicons': toggle(true),
  'privacy.analytics': toggle(true),
  'privacy.agentHistory': toggle(true),
};

export type SettingKey = keyof typeof settingKeys;
export type Settings = { readonly [Key in SettingKey]: (typeof settingKeys)[Key]['default'] };

export function isSettingKey(key: unknown): key is SettingKey {
  return typeof key === 'string' && Object.hasOwn(settingKeys, key);
}

export function defaultSettings(): Settings {
  const entries = Object.entries(settingKeys).map(([key, rule]) => [key, rule.default]);
  return Object.fromEntries(entries);
}

function rule<Value>(
  initial: NoInfer<Value>,
  check: (value: unknown) => value is Value,
): SettingRule<Value> {
  return { default: initial, check, project: false };
}

function toggle(initial: boolean): SettingRule<boolean> {
  return rule(initial, (value) => typeof value === 'boolean');
}

/** The first choice is the default. */
function oneOf<const Choice extends string>(choices: readonly Choice[]): SettingRule<Choice> {
  return rule(choices[0] as Choice, (value): value is Choice => choices.includes(value as Choice));
}

function perProject<Value>(rule: SettingRule<Value>): SettingRule<Value> {
  return { ...rule, project: true };
}

function isModelChoice(value: unknown): value is string {
  return value === '' || isModelName(value);
}

/** In minutes; 0 is no limit, and a week the longest. */
function isTimeout(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= 7 * 24 * 60;
}

function isRegion(value: unknown): value is string {
  return (
    value === '' ||
    macroRegions.some((region) => region === value) ||
    (typeof value === 'string' && /^[A-Z]{2}$/.test(value))
  );
}
