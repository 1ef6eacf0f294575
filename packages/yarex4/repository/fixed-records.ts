import { LruMap } from '#base/lru-map';
import { remember } from '#base/remember';
import { recordPath, revisionPattern, uuid } from '#yarex4/format';
import { hashOf } from '#yarex4/revision-hash';
import type { Context, FixedRecord, Reference, Revision, YarexRecord } from '#yarex4/types';
import { ContextBuilder } from './context-builder.ts';
import { type CommitSource, fetchDocuments, loadCommit } from './load-commit.ts';
import { manifestPath } from './metadata-paths.ts';

/** A record as one commit of this repository holds it. */
interface Version {
  readonly revision: Revision;
  readonly id: string;
}

/** A check examines no more citations; what it looks at has to fit into what is remembered. */
const citationLimit = 10_000;
const groupSize = 1000;

/** Single records of any commit, for which nothing but the manifest and that record is read. */
export class FixedRecords {
  readonly #source: CommitSource;
  readonly #answers = new LruMap<string, Promise<FixedRecord>>(2 * citationLimit);
  readonly #followed = new WeakSet<YarexRecord>();

  constructor(source: CommitSource) {
    this.#source = source;
  }

  read(version: Version): Promise<FixedRecord> {
    return remember(this.#answers, keyOf(version), async () => {
      const { revision, id } = version;
      const names = [manifestPath, recordPath(id)];
      return pickRecord(await loadCommit(this.#source, { revision, names }), id);
    });
  }

  /**
   * Reads ahead what a research cites, and what that cites in turn. One by one, thousands of
   * versions take minutes, for git has to start for each; together they take seconds.
   */
  async readCited({ manifest, records }: Context): Promise<void> {
    const repository = manifest.id;
    const open: Version[] = [];
    const seen = new Set<string>();
    const follow = (record: YarexRecord, revision?: Revision) => {
      for (const cited of listCited(record, { repository, revision })) {
        const key = keyOf(cited);
        if (!seen.has(key) && !this.#answers.get(key)) open.push(cited);
        seen.add(key);
      }
    };
    for (const record of records.values()) {
      if (!this.#followed.has(record)) follow(record);
      this.#followed.add(record);
    }
    for (let count = 0; open.length > 0 && count < citationLimit; count += groupSize) {
      for (const { record, revision } of await this.#readGroup(open.splice(0, groupSize))) {
        follow(record, revision);
      }
    }
  }

  /** What cannot be had this way is left to `read`, which tells why. */
  async #readGroup(versions: readonly Version[]) {
    if (versions.length === 0) return [];
    const names = versions.flatMap(({ revision, id }) =>
      [manifestPath, recordPath(id)].map((path) => `${hashOf(revision)}:${path}\n`),
    );
    const check = ['cat-file', '--batch-check=%(objectname)'];
    const oids = await Array.fromAsync(this.#source.git.lines(check, { input: names.join('') }));
    const found = oids.filter((oid) => !oid.endsWith(' missing'));
    const read = await fetchDocuments(this.#source, found);
    return versions.flatMap((version, index) => {
      const { revision, id } = version;
      const [manifest = '', record = ''] = oids.slice(2 * index, 2 * index + 2);
      const builder = new ContextBuilder();
      builder.add(manifestPath, () => read(manifest, manifestPath));
      builder.add(recordPath(id), () => read(record, recordPath(id)));
      try {
        const answer = pickRecord(builder.finish(revision), id);
        if (!answer.record) return [];
        this.#answers.set(keyOf(version), Promise.resolve(answer));
        return { record: answer.record, revision };
      } catch {
        return []; // that commit has no manifest
      }
    });
  }
}

/** The versions that a record cites; it cites the current ones of the commit that it is read from. */
function listCited(
  record: YarexRecord,
  from: { repository: string; revision?: Revision },
): Version[] {
  if (!Array.isArray(record.refs)) return [];
  const targets = record.refs.map((reference: Partial<Reference> | null) => reference?.target);
  return targets.flatMap((target) => {
    if (target?.kind !== 'record') return [];
    const { id, repository = from.repository, revision = from.revision } = target;
    // Nobody has validated these yet; the check will say what is wrong with them.
    const isReadable = uuid.test(id) && revisionPattern.test(revision ?? '');
    return revision && isReadable && repository === from.repository ? { id, revision } : [];
  });
}

function keyOf({ revision, id }: Version): string {
  return `${revision}\0${id}`;
}

/** A record out of all that its commit holds. */
export function pickRecord({ manifest, records, issues }: Context, id: string): FixedRecord {
  const problem = issues.find(({ path }) => path === recordPath(id)) ?? null;
  return { manifestId: manifest.id, record: records.get(id) ?? null, problem };
}
