import { setImmediate as nextTurn } from 'node:timers/promises';
import { checkCanvas } from './check/canvas.ts';
import type { CheckedRepository } from './check/checked-repository.ts';
import { checkConversations } from './check/conversations.ts';
import { Findings } from './check/findings.ts';
import { CitedHistory } from './check/history.ts';
import { CheckMemory } from './check/memory.ts';
import { PinLists } from './check/pins.ts';
import { checkRecord } from './check/record.ts';
import { writeReport } from './check/report.ts';
import type { CheckRun } from './check/run.ts';
import type { CheckReport, Context, YarexRecord } from './types.ts';

export type { CheckedRepository } from './check/checked-repository.ts';
export { sameClaim } from './same-claim.ts';

export interface CheckOptions {
  /** Also looks for the bytes of every cited file. */
  readonly deep?: boolean;
  /** Ids of records that are being written: some things must hold only then. */
  readonly writing?: ReadonlySet<string>;
}

/** Judges the research that a commit or the working tree holds; whatever is wrong is an issue. */
export async function checkRepository(
  repository: CheckedRepository,
  context: Context,
  options: CheckOptions = {},
): Promise<CheckReport> {
  const { deep = true, writing = new Set() } = options;
  const pinLists = new PinLists();
  const memory = await CheckMemory.of(repository, pinLists);
  const isNew = memory.citations.size === 0;
  const history = new CitedHistory(repository, { memory, pinLists });
  const files = deep ? new Map<string, Findings>() : null;
  const report = await judge({ repository, context, history, writing, files }, memory);
  if (!history.isExhausted) return report;
  CheckMemory.forget(repository); // what is no longer cited may have filled it
  return isNew ? report : checkRepository(repository, context, options);
}

async function judge(run: CheckRun, memory: CheckMemory): Promise<CheckReport> {
  const { canvases, conversations, manifest, records } = run.context;
  const found = await checkRecords(run, memory);
  const findings = new Findings();
  for (const canvas of canvases.values()) checkCanvas(canvas, { findings, records });
  checkConversations(conversations, findings);
  if (manifest.defaultCanvas && !canvases.has(manifest.defaultCanvas)) {
    findings.add('structure', { code: 'E_REF_KEY', message: '默认画布不存在。' });
  }
  return writeReport(run.context, [...found, findings], { deep: run.files !== null });
}

async function checkRecords(run: CheckRun, memory: CheckMemory): Promise<Findings[]> {
  const { records } = run.context;
  const found: Findings[] = [];
  const written = await checkWritten(run);
  let checked = 0;
  for (const record of records.values()) {
    let findings = written.get(record) ?? (run.files ? undefined : memory.find(record, records));
    if (!findings) {
      findings = await checkRecord(record, run);
      if (!run.files) memory.keep(record, { findings, records });
      if (++checked % 100 === 0) await nextTurn(); // a first check must not hold up other requests
    }
    found.push(findings);
  }
  return found;
}

/** These come first, lest older records use up what a check may read of the history. */
async function checkWritten(run: CheckRun): Promise<ReadonlyMap<YarexRecord, Findings>> {
  const written = new Map<YarexRecord, Findings>();
  for (const id of run.writing) {
    const record = run.context.records.get(id);
    if (record) written.set(record, await checkRecord(record, run));
  }
  return written;
}
