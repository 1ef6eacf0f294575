/*
 * Builds a throwaway git project with a long past, for benchmarks to open. `create` initialises a
 * repository, asks git for its head and branch, and streams to `git fast-import` what the
 * generator `commits` yields: one commit of all cards, then the edits, then the turns. A hard
 * reset then brings the files up to the new tip. The temporary folder belongs to the returned
 * object and is deleted when that is disposed of, so callers hold it with `await using`.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json, recordPath, turnPath } from '#yarex4/format';
import { YarexRepository } from '#yarex4/repository';

export interface Growth {
  readonly records: number;
  readonly turns: number;
  /** Later commits, each of one card. */
  readonly edits: number;
}

/** A project that has grown for years: cards that cite each other, edits, and conversations. */
export class GrownProject implements AsyncDisposable {
  readonly home: string;
  readonly directory: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly ids: readonly string[];

  private constructor(home: string, ids: readonly string[]) {
    this.home = home;
    this.directory = join(home, 'project');
    this.environment = { ...process.env, HOME: home, GIT_CONFIG_NOSYSTEM: '1' };
    this.ids = ids;
  }

  static async create({ records, turns, edits }: Growth): Promise<GrownProject> {
    const home = await mkdtemp(join(tmpdir(), 'sylvent-bench-'));
    const project = new GrownProject(
      home,
      Array.from({ length: records }, () => randomUUID()),
    );
    // The project itself serves as the options, as it has an `environment`.
    await YarexRepository.init(project.directory, project);
    const head = (await project.git('rev-parse', 'HEAD')).trim();
    const branch = (await project.git('symbolic-ref', 'HEAD')).trim();
    await project.git('fast-import', '--quiet', '--force', {
      input: commits({ ids: project.ids, turns, edits, head, branch }),
    });
    // The import writes objects and moves the branch, but touches neither index nor files. Without
    // the reset the folder would still show the state before it.
    await project.git('reset', '-q', '--hard');
    return project;
  }

  async git(...args: (string | { input: Iterable<string> })[]): Promise<string> {
    const last = args.at(-1);
    const input = typeof last === 'object' ? last.input : [];
    const words = args.filter((word) => typeof word === 'string');
    const git = spawn('git', words, { cwd: this.directory, env: this.environment });
    git.stderr.pipe(process.stderr);
    // Reading starts before the input is written; otherwise git could block on a full output pipe
    // while this side waits for it to take more input.
    const output = git.stdout.toArray();
    // When the pipe is full this waits until it drains. As the texts come from a generator, the
    // next one is not even made before then, and the past is never in memory as a whole.
    for (const text of input) if (!git.stdin.write(text)) await once(git.stdin, 'drain');
    git.stdin.end();
    return Buffer.concat(await output).toString();
  }

  [Symbol.asyncDispose](): Promise<void> {
    return rm(this.home, { recursive: true });
  }
}

/** The whole past as `git fast-import` reads it. */
function* commits({
  ids,
  turns,
  edits,
  head,
  branch,
}: {
  ids: readonly string[];
  turns: number;
  edits: number;
  head: string;
  branch: string;
}): Generator<string> {
  // Commits are a second apart and end just before now. With 250 edits and 2,000 turns the clock
  // starts 2,260 seconds back, and the last of 2,251 commits is 10 seconds old.
  let time = Date.now() / 1000 - turns - edits - 10;
  const commit = (message: string) => {
    const committer = `committer user <user@home.invalid> ${Math.floor(time++)} +0000`;
    return `commit ${branch}\n${committer}\n${data(message)}`;
  };
  // Only the first commit names its parent, which ties the past to the commit that `init` left.
  // The later ones follow the tip of the branch by themselves.
  yield `${commit('研究')}from ${head}\n`;
  for (const [index, id] of ids.entries()) yield file(recordPath(id), card({ id, index, ids }));
  // `edits` may be a fraction, as callers pass a quarter of the records: 0.25 still gives one
  // edit.
  for (let edit = 0; edit < edits; edit++) {
    // Strides through the cards instead of taking neighbours: of 1,000 cards it edits 0, 919, 838
    // and so on. As 7919 is prime, no card comes twice before all had their turn, unless the
    // number of cards is a multiple of it.
    const index = (edit * 7919) % ids.length;
    const id = ids[index] as string;
    yield commit('研究：修订');
    yield file(recordPath(id), card({ id, index, ids, edit }));
  }
  for (let index = 0; index < turns; index++) {
    yield commit('保存对话轮次');
    const turn = answeredTurn(index);
    yield file(turnPath('start', turn.id), turn);
  }
}

function file(path: string, document: unknown): string {
  return `M 100644 inline ${path}\n${data(json(document))}`;
}

function data(text: string): string {
  // The length must be in bytes, not characters: 研究 has two characters but six bytes, and a wrong
  // count would make git read the rest of the stream askew.
  return `data ${Buffer.byteLength(text)}\n${text}\n`;
}

function card({
  id,
  index,
  ids,
  edit = 0,
}: {
  id: string;
  index: number;
  ids: readonly string[];
  edit?: number;
}) {
  // Card 5 cites 4 and 2. For card 0 the index -1 finds no id and drops out; cards 1 and 2 get the
  // same card twice, which the set below reduces to one.
  const cited = [index - 1, index >> 1].flatMap((other) => ids[other] ?? []);
  return {
    format: 'yarex.record/4.1',
    id,
    type: 'card',
    refs: [...new Set(cited)].map((other, at) => ({
      key: `ref-${at + 1}`,
      rel: 'related',
      target: { kind: 'record', id: other },
    })),
    body: { title: `Card ${index}`, content: `${'What is known. '.repeat(20)}${edit}` },
  };
}

/** With a transcript of 100 KB, as an agent leaves that has run some commands. */
function answeredTurn(index: number) {
  // 30 lines of 35 characters, 80 times over, make 84,000 characters before the JSON around them.
  const output = 'one line of what a program printed\n'.repeat(30);
  const timeline = Array.from({ length: 80 }, (_, at) => ({
    id: `${at}`,
    type: 'command',
    output,
  }));
  return {
    format: 'yarex.turn/4.1',
    id: randomUUID(),
    conversation: 'start',
    createdAt: new Date(1.7e12 + index * 1000).toISOString(),
    request: { role: 'user', text: `Question ${index}` },
    response: { status: 'completed', reply: 'An answer.', timeline: { timeline } },
  };
}
