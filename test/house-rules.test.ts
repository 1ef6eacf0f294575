/*
 * Tests the import rules of the linter on tiny files made for the purpose. Before the tests, each
 * row of the table becomes a file with a single import in a temporary folder, and the linter runs
 * once over them all. Each test then compares the rule reported for its file with the one in the
 * table. Paths in the table matter, since the folder and the file name decide which rules apply.
 */
import { spawnSync } from 'node:child_process';
import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';

/**
 * These are compared literally with the categories in the linter's report.
 */
const restricted = 'lint/style/noRestrictedImports';
const cycle = 'lint/suspicious/noImportCycles';

// What files may import, and the rule of the linter that refuses the rest.
const imports: [file: string, imported: string, refusal?: string][] = [
  ['packages/base/a.ts', './b.ts'],
  ['packages/base/b.ts', 'node:fs', restricted],
  ['packages/base/c.ts', 'ajv', restricted],
  ['packages/base/d.ts', '#system/digest', restricted],
  ['packages/base/d.test.ts', '#system/digest'],
  ['packages/system/a.ts', 'node:fs'],
  ['packages/system/b.ts', '#base/failure'],
  ['packages/system/c.ts', '#yarex4/git', restricted],
  ['packages/yarex4/a.ts', '#base/failure'],
  ['packages/yarex4/b.ts', '#system/digest'],
  ['packages/yarex4/c.ts', '#view/text', restricted],
  ['packages/yarex4/d.ts', '#core/files', restricted],
  ['packages/rules/a.ts', '#base/failure'],
  ['packages/rules/b.ts', '#yarex4/types', restricted],
  ['packages/messages/a.ts', '#rules/sites/sites', restricted],
  ['packages/view/a.ts', '#yarex4/types'],
  ['packages/view/b.ts', '#system/digest', restricted],
  ['packages/view/c.ts', '#core/files', restricted],
  ['packages/api/a.ts', '#view/board'],
  ['packages/api/b.ts', '#core/files', restricted],
  ['src/core/a.ts', '#view/text'],
  ['src/core/b.ts', '#core/files'],
  ['src/core/c.ts', '#host/start', restricted],
  ['src/config/a.ts', '#core/files'],
  ['src/config/b.ts', '#account/sessions', restricted],
  ['src/account/a.ts', '#config/settings'],
  ['src/research/a.ts', '#view/text'],
  ['src/research/b.ts', '#papers/pdf', restricted],
  ['src/papers/a.ts', '#research/projects'],
  ['src/papers/b.ts', '#agent/transcript', restricted],
  ['src/agent/a.ts', '#papers/pdf-reading'],
  ['src/agent/b.ts', '#stand-ins/model-service', restricted],
  ['src/models/a.ts', '#agent/agent-run'],
  ['src/models/b.ts', '#host/server', restricted],
  ['web/a.ts', '#rules/sites/sites'],
  ['web/b.tsx', '#core/files', restricted],
  ['web/c.ts', 'node:fs', restricted],
  ['src/core/rooms/a.ts', '../a.ts', restricted],
  ['src/core/rooms/a.test.ts', '../a.ts', restricted],
  ['src/host/a.ts', '#core/files'],
  ['src/host/b.ts', '../core/a.ts', restricted],
  ['src/host/cycle/a.ts', './b.ts', cycle],
  ['src/host/cycle/b.ts', './a.ts', cycle],
  ['src/core/cycle/a.ts', './b.ts', cycle],
  ['src/core/cycle/b.ts', '#core/cycle/a', cycle],
];

let folder: string;
let refusals: Map<string, string>;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'house-rules-'));
  // The project's own settings are copied, so that the rules under test are the real ones and not
  // a second list kept here.
  for (const name of ['biome.json', 'package.json', '.gitignore']) {
    await copyFile(new URL(`../${name}`, import.meta.url), join(folder, name));
  }
  for (const [file, imported] of imports) {
    await mkdir(dirname(join(folder, file)), { recursive: true });
    // One line is enough for the rules to see an import. Many of the imported modules do not exist
    // in this folder; the two sides of a cycle do, as both are rows of the table.
    await writeFile(join(folder, file), `export * from '${imported}';\n`);
  }
  // Runs after the last file is written, because a cycle can only be found when both its files are
  // there.
  refusals = lint(folder);
});
afterAll(() => rm(folder, { recursive: true }));

/** The rule that each refused file breaks. */
function lint(cwd: string): Map<string, string> {
  // Resolved from this test, as the temporary folder has no installed packages.
  const biome = createRequire(import.meta.url).resolve('@biomejs/biome/bin/biome');
  const args = [biome, 'lint', '--reporter=json', '--max-diagnostics=none'];
  // A linter that finds errors exits with a failure, which is expected here. `spawnSync` does not
  // throw for that, so the report is read whatever the exit code.
  const { stdout } = spawnSync(process.execPath, args, { cwd, encoding: 'utf8' });
  const { diagnostics } = JSON.parse(stdout) as {
    diagnostics: { category: string; location: { path: string } }[];
  };
  // Keeps one category per path: with two diagnostics for a file, the later one would win.
  return new Map(diagnostics.map(({ category, location }) => [location.path, category]));
}

test.each(imports)('%s imports %s', (file, _, refusal) => {
  // An allowed import has no third entry in its row and no entry in the map, so undefined is
  // compared with undefined.
  expect(refusals.get(file)).toBe(refusal);
});
