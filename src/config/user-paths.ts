import { homedir } from 'node:os';
import { join } from 'node:path';

export type Environment = Readonly<Record<string, string | undefined>>;

/** Its folder is where everything lies that Sylvent keeps for the user and not for one project. */
export function userSettingsPath(environment: Environment = process.env): string {
  return environment.SYLVENT_SETTINGS || join(homedir(), '.sylvent/settings.json');
}

export const projectSettings = '.sylvent/settings.json';

export function projectSettingsPath(directory: string): string {
  return join(directory, projectSettings);
}

export function credentialsPath(environment: Environment = process.env): string {
  return environment.SYLVENT_CREDENTIALS || join(homedir(), '.sylvent/credentials.json');
}
