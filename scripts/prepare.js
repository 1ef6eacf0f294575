// Runs before `npm start` and `npm test`, on whatever Node.js the machine has: installs what is missing.
import { spawnSync } from 'node:child_process';
import { existsSync, statSync } from 'node:fs';
import { findProgram } from './find-program.js';

/**
 * Keys are looked up on PATH, values are what apt-get installs; they differ for sshd, bwrap and
 * ps. This must stand above the calls below, since installPrograms reads it as soon as it runs.
 */
const debianPackageOf = {
  git: 'git',
  'git-lfs': 'git-lfs',
  chromium: 'chromium',
  sshd: 'openssh-server',
  bwrap: 'bubblewrap',
  ps: 'procps',
};

installPackages();
installPrograms();

function installPackages() {
  const installed = 'node_modules/.package-lock.json';
  // npm rewrites this file when it installs, so one at least as new as package-lock.json means
  // nothing has to be done.
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync('package-lock.json').mtimeMs)
    return;
  run('npm', ['ci', '--include=dev']);
}

function installPrograms() {
  const missing = Object.entries(debianPackageOf)
    .filter(([program]) => !findProgram(program))
    .map(([, name]) => name);
  if (missing.length === 0) return;
  // Windows has no process.getuid, hence the optional call; without root only the warning is left.
  if (existsSync('/etc/debian_version') && process.getuid?.() === 0) {
    run('apt-get', ['update', '-qq']);
    run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', ...missing]);
  } else {
    console.warn(
      `Not found on this machine: ${missing.join(', ')}. What needs them will not work.`,
    );
  }
}

/**
 * @param {string} program
 * @param {string[]} args
 */
function run(program, args) {
  const { status, error } = spawnSync(program, args, {
    stdio: 'inherit',
    shell: process.platform === 'win32', // npm is a script there
    env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
  });
  // A program that could not start has status null and an error; one that ran and failed has only
  // its status.
  if (status === 0) return;
  console.error(error?.message ?? `${program} ${args[0]} failed.`);
  process.exit(1);
}
