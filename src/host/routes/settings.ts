/*
 * Answers what the settings are and saves one change at a time. Both routes get layers of settings
 * and shape them through the same function; GET adds the version and platform. A POST saves first,
 * then lets the rest of the host act by the effective settings, and describes the result last, so
 * its answer shows how things stand after these effects.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { clientInfo } from '#agent/codex/client-info';
import type { SettingsView } from '#api/settings';
import type { Settings } from '#config/setting-keys';
import { loadSettings, type SettingsLayers, saveSetting } from '#config/settings';
import { get, post } from '#host/router';
import type { Studio } from '#host/studio';

export const settingRoutes = [
  get('/api/settings', async ({ studio }): Promise<SettingsView<Settings>> => {
    const layers = await loadSettings(studio.environment, studio.space.directory);
    const app = { version: clientInfo.version, platform: process.platform };
    return { ...describeSettings(studio, layers), app };
  }),

  post('/api/settings', async (call): Promise<SettingsView<Settings>> => {
    const { studio } = call;
    const { scope, key, value } = await call.json();
    // Whatever else the body holds is left behind. None of the three is checked here, so
    // `saveSetting` also gets a missing key as undefined.
    const change = { scope, key, value };
    const layers = await saveSetting(studio.environment, studio.space.directory, change);
    // What follows acts for whoever is signed in, and goes on after this request
    await studio.services.vontrel.withoutServiceContext(() =>
      applySettings(studio, { changed: key, effective: layers.effective }),
    );
    return describeSettings(studio, layers);
  }),
];

function describeSettings(
  { environment, services }: Studio,
  layers: SettingsLayers,
): SettingsView<Settings> {
  const { analyticsPages, remoteExecutor } = services;
  // `||` makes an empty model name null, like a missing one. The origin is null while analytics
  // are off, even if the service has one.
  return {
    ...layers,
    env: { model: environment.SYLVENT_MODEL || null },
    remoteControl: remoteExecutor?.view() ?? null,
    analyticsOrigin: (layers.effective['privacy.analytics'] && analyticsPages?.origin) || null,
  };
}

/** Tells everybody who works by the settings that one has `changed`. */
async function applySettings(
  { options, services, models }: Studio,
  { changed, effective }: { changed: unknown; effective: Settings },
): Promise<void> {
  options.onSettingChange?.(effective);
  await services.notifySettingChange(effective);
  // 'connection.cliAgents' enters both branches: the caches are dropped before the connection is
  // refreshed.
  if (changed === 'connection.cliAgents') {
    services.cliAgents?.clearCache();
    models.bump();
    services.invalidateModelCatalog();
  }
  if (changed === 'connection.cliAgents' || changed === 'connection.remoteControl') {
    // The answer shows how the connection stands, unless the website takes long
    const refreshed = services.remoteExecutor?.refresh().catch(() => {});
    // Waits 250 ms at most, and the refresh goes on after that. Without the service, `refreshed`
    // is undefined and the race ends at once. With `ref: false` the timer does not keep the
    // process running.
    await Promise.race([refreshed, sleep(250, undefined, { ref: false })]);
  }
}
