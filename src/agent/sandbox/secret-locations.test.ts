/*
 * Checks which places count as secret, given made-up environments and platforms. No path has to
 * exist, and Windows can be checked on another system, because the code only computes names.
 */
import { expect, test, vi } from 'vitest';
import { secretLocations, secretPaths } from './secret-locations.ts';

test('secrets lie where the tools of each system keep them, and where variables say', () => {
  const environment = {
    HOME: '/home/u',
    KIMI_CODE_HOME: '/kimi',
    DSH_HOME: 'relative',
    SYLVENT_CREDENTIALS: '',
    SYLVENT_SSH_CONFIG: '/ssh/config',
    SYLVENT_COMPUTE: '/gpus.json',
  };
  const linux = secretLocations(environment, { platform: 'linux' });
  expect(linux.directories).toEqual(expect.arrayContaining(['/home/u/.ssh', '/kimi']));
  // A relative value is dropped, not resolved against the working directory.
  expect(linux.directories).not.toContain('relative');
  expect(linux.files.slice(-2)).toEqual(['/gpus.json', '/ssh/config']);
  expect(secretPaths(environment, { platform: 'darwin' })).toContain('/home/u/Library/Keychains');

  const windows = { USERPROFILE: 'C:\\Users\\u', APPDATA: 'D:\\Roaming' };
  const paths = secretPaths(windows, { platform: 'win32' });
  const roaming = ['C:\\Users\\u\\AppData\\Roaming\\gcloud', 'D:\\Roaming\\GitHub CLI'];
  // The home of the computer that runs the test is in the list too, so only a part of it can be
  // compared.
  expect(paths).toEqual(expect.arrayContaining(['C:\\Users\\u\\.config\\gh', ...roaming]));
});

test('an agent is not kept from the place of an old list of machines, which is empty by now', () => {
  // The environment passed in below is empty, so the home has to come from the process; on POSIX
  // systems `homedir()` reads HOME there.
  vi.stubEnv('HOME', '/home/u');
  const old = '/home/u/.sylvent/compute.json';
  expect(secretLocations({}).files).toContain(old);
  expect(secretLocations({}, { includeLegacyCatalog: false }).files).not.toContain(old);
  vi.unstubAllEnvs();
});
