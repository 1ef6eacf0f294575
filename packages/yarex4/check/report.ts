/*
 * Turns the findings of all records into one report. Loading issues set the first verdicts; then
 * each finding may add an issue and lower its dimension. Findings may contain other findings,
 * which are unfolded in place and, when shared, only once.
 */
import type {
  CheckReport,
  Context,
  Dimension,
  FileIdentity,
  Issue,
  Revision,
  Verdict,
} from '#yarex4/types';
import { type Finding, Findings } from './findings.ts';
import { sameValue } from './same-value.ts';

/** Puts together what was found; what several records share is reported with the first of them. */
export function writeReport(
  context: Context,
  found: readonly Findings[],
  { deep }: { deep: boolean },
): CheckReport {
  const { records, canvases, revision } = context;
  const issues = [...context.issues];
  const dimensions = judgeLoading(context.issues, { deep });
  const isOtherSize = createSizeCheck();
  const revisions = new Set<Revision>();
  let references = 0;

  const report = ({ dimension, file, issue, past }: Finding) => {
    // A finding with a file matters only if its size contradicts the first size seen for that
    // digest.
    if (file && !isOtherSize(file)) return;
    // A past version equal to the current record adds nothing.
    if (past && sameValue(past, records.get(past.id))) return;
    if (issue) issues.push(issue);
    if (issue?.severity === 'error') dimensions[dimension] = 'fail';
    else if (dimensions[dimension] !== 'fail') dimensions[dimension] = 'unknown';
  };

  const shared = new Set<Findings>();
  const open: (Finding | Findings)[] = []; // no recursion: citations reach back without end
  const unfold = (findings: Findings) => {
    references += findings.references;
    for (const needed of findings.revisions) revisions.add(needed);
    // Pushed backwards because the stack pops from its end. Entries [a, S, b], where S holds [c],
    // are thus reported as a, c, b.
    for (let index = findings.entries.length - 1; index >= 0; index--) {
      open.push(findings.entries[index] as Finding | Findings);
    }
  };
  for (const findings of found) {
    unfold(findings);
    for (let entry = open.pop(); entry; entry = open.pop()) {
      if (!(entry instanceof Findings)) {
        report(entry);
      } else if (!shared.has(entry)) {
        // Marked before it is unfolded, so findings that lead back to themselves end, and their
        // references are counted once.
        shared.add(entry);
        unfold(entry);
      }
    }
  }
  return {
    format: 'yarex.check/4',
    context: revision ? { kind: 'commit', revision } : { kind: 'worktree' },
    dimensions,
    issues,
    counts: { records: records.size, canvases: canvases.size, references },
    localDependencies: [...revisions].sort(), // all ASCII, so this is their byte order
  };
}

function judgeLoading(
  issues: readonly Issue[],
  { deep }: { deep: boolean },
): Record<Dimension, Verdict> {
  const isForm = ({ code }: Issue) => code === 'E_JSON' || code === 'E_FIELD';
  return {
    format: issues.some(isForm) ? 'fail' : 'pass',
    structure: issues.every(isForm) ? 'pass' : 'fail',
    history: 'pass',
    content: deep ? 'pass' : 'unknown',
    provenance: 'pass',
    signature: 'not-applicable',
  };
}

function createSizeCheck(): (file: FileIdentity) => boolean {
  const sizes = new Map<string, number>();
  return ({ digest, size }) => {
    // For one digest with sizes 10, 10 and 12 the answers are false, false and true; the first
    // size stays the measure.
    const known = sizes.get(digest);
    if (known === undefined) sizes.set(digest, size);
    return known !== undefined && known !== size;
  };
}
