import { changeCredentials, readCredentials } from '#config/credentials';
import { createJsonFiles, type JsonMap } from '#config/json-files';
import type { Environment } from '#config/user-paths';
import { validServices } from '#rules/models/api-services';
import { migrateProject, migrateUser } from '#rules/models/legacy-connection';

export const settingsFiles = createJsonFiles({
  what: '设置文件',
  unreadable: (file) => `设置文件无法读取（${file}）`,
  end: '\n',
});

/** What both files hold, once nothing is left in them of the form that older versions wrote. */
export async function readMigrated(
  environment: Environment,
  files: { readonly user: string; readonly project: string | null },
): Promise<{ user: JsonMap; project: JsonMap }> {
  const user = await readUser(environment, files.user);
  return { user, project: files.project ? await readProject(files.project, user) : {} };
}

async function readUser(environment: Environment, file: string): Promise<JsonMap> {
  const [settings, credentials] = await Promise.all([
    settingsFiles.read(file),
    readCredentials(environment),
  ]);
  return migrateUser(settings, credentials) ? migrateFiles(environment, file) : settings;
}

/**
 * The credentials are written within the change of the settings, and so before them: whoever is
 * stopped between the two has lost no key. Nobody takes the two locks the other way round.
 */
function migrateFiles(environment: Environment, file: string): Promise<JsonMap> {
  return settingsFiles.change(file, async (settings) => {
    let migrated = settings;
    await changeCredentials(environment, (credentials) => {
      const result = migrateUser(settings, credentials);
      migrated = result?.raw ?? settings;
      return result?.credentials ?? credentials;
    });
    return migrated;
  });
}

async function readProject(file: string, user: JsonMap): Promise<JsonMap> {
  const { services } = Object(user.connection);
  const migrate = (settings: JsonMap) =>
    migrateProject(settings, validServices(services) ? services : []);
  const settings = await settingsFiles.read(file);
  if (!migrate(settings)) return settings;
  return settingsFiles.change(file, (current) => migrate(current) ?? current);
}
