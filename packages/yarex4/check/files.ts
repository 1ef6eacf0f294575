/*
 * Records what a file reference claims and, if `run.files` is present, what locating the file
 * gave. Results of locating are shared through that map by references that agree in digest, size,
 * path and locations. Commits named as locations are handed to the history of the run, and a
 * failure there becomes a finding.
 */
import type { FileTarget } from '#yarex4/types';
import { describe, Findings } from './findings.ts';
import type { Checking } from './run.ts';

interface CheckingReference extends Checking {
  readonly refKey: string;
}

/** Checks what a reference says of a file, and in a deep check whether the file can be had. */
export async function checkFile(file: FileTarget, checking: CheckingReference): Promise<void> {
  const { findings, refKey, run } = checking;
  const { digest, locations = [] } = file;
  const message = '相同摘要声明了不同大小。';
  findings.add('content', { code: 'E_CONTENT_MISMATCH', message, refKey, digest }, { file });
  if (run.files) findings.include(await locateOnce(file, checking));
  for (const location of locations) {
    if (location.kind === 'git') {
      // A git location with a url is not looked up in the history of this repository.
      if (!location.url) await keepCommit(location.revision, checking);
    } else if (location.kind !== 'url') {
      findings.add('content', {
        code: 'U_EXTENSION',
        message: '无法解释文件获取位置。',
        refKey,
        digest,
      });
    }
  }
}

async function locateOnce(
  file: FileTarget,
  { findings, refKey, run }: CheckingReference,
): Promise<Findings> {
  const { digest, size, path, locations } = file;
  const key = JSON.stringify([digest, size, path, locations]);
  const known = run.files?.get(key);
  if (known) return known;
  const located = new Findings({ ...findings.place, refKey, digest });
  // Stored before the await, so that a reference checked meanwhile gets this same object instead
  // of locating the file again. Its entries are filled in once the lookup ends.
  run.files?.set(key, located);
  const { revision } = run.context;
  const { state, issues } = await run.repository.content.locate(file, { revision });
  for (const { code, message } of issues) located.add('content', { code, message });
  if (state === 'absent') {
    located.add('content', { code: 'U_CONTENT_ABSENT', message: '原件不在本机，尚未核验。' });
  } else if (state === 'corrupt') {
    located.add('content', { code: 'E_CONTENT_MISMATCH', message: '未取得与所需摘要一致的原件。' });
  }
  return located;
}

async function keepCommit(
  revision: string,
  { findings, refKey, run: { history, repository } }: CheckingReference,
): Promise<void> {
  // Caught here and not in the caller, so that one commit that cannot be had does not stop the
  // check of the remaining locations.
  try {
    const message = '原位文件所在提交缺少保留标签。';
    await history.keep(revision, { findings, repository, message, refKey });
  } catch (error) {
    findings.lasting = false; // the commit may still arrive
    findings.add('history', { ...describe(error, { code: 'U_HISTORY' }), refKey, revision });
  }
}
