/*
 * Judges one record and gathers the results in a single `Findings`. A form that cannot be read
 * ends the work at once, since the later steps rely on its fields. Otherwise the references are
 * bound first, because both the text links and the field rules are held against them. Errors
 * thrown by format validation and by the binding rules become issues here.
 */
import { isRecordFormat, recordPath, standardTypes } from '#yarex4/format';
import { linkedKeys } from '#yarex4/linked-keys';
import type { YarexRecord } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import { assertBindings } from './bindings.ts';
import { describe, Findings } from './findings.ts';
import { bindReferences } from './references.ts';
import type { CheckRun } from './run.ts';

/** Judges one record: its form, its references, the links in its text and what it states. */
export async function checkRecord(record: YarexRecord, run: CheckRun): Promise<Findings> {
  const findings = new Findings({ record: record.id, path: recordPath(record.id) });
  if (!isReadable(record, findings)) return findings;
  findings.references = record.refs.length;
  noteExtensions(record, findings);
  const references = await bindReferences(record, { findings, run });
  for (const refKey of linkedKeys(record)) {
    // A key counts as present even if its target could not be had; that was reported when the
    // reference was followed.
    if (references.has(refKey)) continue;
    const message = `正文链接没有对应引用：${refKey}`;
    findings.add('structure', { code: 'E_REF_KEY', message, refKey });
  }
  try {
    await assertBindings(record, { references, findings, run });
  } catch (error) {
    const issue = describe(error, { code: 'E_PROVENANCE' });
    // The code's prefix picks the dimension: `U_HISTORY` goes to history, `E_PROVENANCE` to
    // provenance.
    findings.add(issue.code.startsWith('U_') ? 'history' : 'provenance', issue);
  }
  return findings;
}

function isReadable(record: YarexRecord, findings: Findings): boolean {
  // Stays false on both early returns, which keeps `CheckMemory` from storing findings about an
  // unreadable record.
  findings.lasting = false;
  if (!isRecordFormat(record.format)) {
    const message = '尚不支持的记录格式，保留原样。';
    findings.add('format', { code: 'U_FORMAT', message });
    return false;
  }
  try {
    validateFormat(record);
  } catch (error) {
    findings.add('format', describe(error, { code: 'E_FIELD' }));
    return false;
  }
  findings.lasting = true;
  return true;
}

function noteExtensions({ type, body, extensions }: YarexRecord, findings: Findings): void {
  if (!standardTypes.some((standard) => standard === type)) {
    const message = `尚未解释扩展类型：${type}`;
    findings.add('provenance', { code: 'U_EXTENSION', message });
  }
  if ([extensions, body.extensions].some(hasMembers)) {
    const message = '记录含尚未解释的扩展，不能声称完整核验其科学含义。';
    findings.add('provenance', { code: 'U_EXTENSION', message });
  }
}

function hasMembers(extensions: unknown): boolean {
  // A missing or empty `extensions` counts as none.
  return Object.keys(extensions ?? {}).length > 0;
}
