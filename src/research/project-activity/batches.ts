import { cutText } from '#base/cut-text';
import type { RecordChange, WalkedCommit } from '#research/history/walk-commits';
import { type ActivityActor, readActivity } from '#research/records/activity-message';

/** What one actor changed in one request, one turn or one commit. */
export interface Batch {
  /** The hash of its newest commit, which also gives its time. */
  readonly id: string;
  readonly time: string;
  readonly actor: ActivityActor;
  readonly isRecorded: boolean;
  readonly changes: readonly BatchChange[];
}

/** A record, and the blobs that held it before and after; null where it had no file. */
export interface BatchChange extends Pick<RecordChange, 'before' | 'after'> {
  readonly key: string;
  readonly id: string;
}

/** The batches of a history, newest first; what came to nothing is left out. */
export function findBatches(commits: readonly WalkedCommit[]): Batch[] {
  const batches = new Map<string, Batch & { records: Map<string, BatchChange[]> }>();
  for (const commit of commits) {
    if (commit.parents.length > 1) continue; // what it brings was made in the commits that it joins
    const { hash: id, time, changes } = commit;
    const { actor, isRecorded, group } = readActor(commit);
    const name = group ? JSON.stringify([group, actor]) : id;
    let batch = batches.get(name);
    if (!batch) {
      batch = { id, time, actor, isRecorded, changes: [], records: new Map() };
      batches.set(name, batch);
    }
    for (const [record, { before, after }] of Object.entries(changes)) {
      const steps = batch.records.get(record) ?? [];
      addEarlier(steps, { key: `${id}:${record}`, id: record, before, after });
      batch.records.set(record, steps);
    }
  }
  return Array.from(batches.values(), ({ records, ...batch }) => {
    const steps = records.values().toArray().flat();
    return { ...batch, changes: steps.filter(({ before, after }) => before !== after) };
  }).filter(({ changes }) => changes.length > 0);
}

/** A change that led straight to the last one becomes one with it. */
function addEarlier(steps: BatchChange[], change: BatchChange): void {
  const last = steps.at(-1);
  if (last?.before === change.after) steps[steps.length - 1] = { ...last, before: change.before };
  else steps.push(change);
}

/** Whom the commit itself names; else whom git names stands in. */
function readActor({ author, activity, subject }: WalkedCommit) {
  const recorded = readActivity(activity);
  const isRecorded = recorded !== null || subject === '恢复研究对象';
  return { actor: { kind: 'human', name: cutText(author, 200) } as const, isRecorded, ...recorded };
}
