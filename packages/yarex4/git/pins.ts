import { failure } from '#base/failure';
import { pinName } from '#yarex4/format';
import type { Revision } from '#yarex4/types';
import type { GitProgram } from './program.ts';

/**
 * Pins are tags that keep cited commits: without one, git would delete a commit some weeks after
 * its branch was rewritten or removed.
 */
export async function readPins(git: GitProgram): Promise<Map<string, string>> {
  const args = ['for-each-ref', '--format=%(refname) %(objectname)', 'refs/tags/yarex/pin/'];
  return new Map(
    await Array.fromAsync(git.lines(args), (line) => line.split(' ') as [string, string]),
  );
}

/** Creates the pin if it is missing, and never moves one. */
export async function createPin(
  git: GitProgram,
  revision: Revision,
  { commit, present }: { commit: string; present?: ReadonlyMap<string, string> },
): Promise<string> {
  const name = pinName(revision);
  const target = present ? present.get(name) : await findPin(git, name);
  if (target && target !== commit) throw failure('E_PIN_TARGET', `保留标签目标不符：${name}`);
  if (!target) await git.run(['update-ref', name, commit, '0'.repeat(commit.length)]);
  return name;
}

export async function isPinned(git: GitProgram, revision: Revision): Promise<boolean> {
  const target = await findPin(git, pinName(revision));
  if (target && !revision.endsWith(`:${target}`)) {
    throw failure('E_PIN_TARGET', `保留标签目标不符：${revision}`);
  }
  return target !== null;
}

function findPin(git: GitProgram, name: string): Promise<string | null> {
  return git.find(['show-ref', '--verify', '--hash', name]);
}
