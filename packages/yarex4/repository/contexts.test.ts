/*
 * Reads research whose files were damaged, linked or removed by hand and checks what the resulting
 * context reports. A damaged record, canvas or turn becomes an issue and the rest stays readable,
 * whereas a linked folder or an unusable manifest makes the whole read fail. Damage is written
 * straight to disk, past the checks that a change would go through.
 */
import { mkdir, rm, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { canvasPath, recordPath } from '#yarex4/format';
import type { Context } from '#yarex4/types';
import { card, Project } from './fixture.ts';

/**
 * Both are well-formed UUIDs, so a file named after them is not refused for its name alone.
 */
const id = '00000000-0000-4000-8000-000000000001';
const large = '00000000-0000-4000-8000-000000000002';

test('damaged files are reported alike in the working tree and in a commit', async () => {
  const project = await Project.create();
  const research = await project.init();
  const { record } = await research.create('card', card('一'));
  // The name is a valid id but the content carries that of another record, while notes.json below
  // fails because its name is no UUID.
  await project.write(recordPath(id), `{"id":"${record.id}"}`);
  await project.write('yarex/records/notes.json', '{}');
  // JSON.parse would accept the repeated key and keep the last value, so E_JSON shows that reading
  // is stricter.
  await project.write(canvasPath(id), '{"id":1,"id":2}');
  // One byte over 8 MiB, since a file of exactly the limit is still accepted.
  await project.write(canvasPath(large), Buffer.alloc(8 * 1024 * 1024 + 1, ' '));
  await project.write('yarex/conversations/start/turns/x.json', 'null');
  await symlink('/etc/passwd', join(project.directory, 'yarex/canvases/link.json'));

  // Has to be read before the damage is committed, so that these issues come from the working tree
  // alone.
  const inTree = await research.context();
  await project.type('add', '.');
  await project.type('commit', '-qm', 'by hand');
  const inCommit = await research.context(await research.git.revision());

  // Sorted because the two ways of reading need not find the files in the same order.
  const issuesOf = ({ issues }: Context) =>
    issues.map(({ path, code }) => `${path} ${code}`).sort();
  expect(issuesOf(inTree)).toEqual([
    `${canvasPath(id)} E_JSON`,
    `${canvasPath(large)} L_RESOURCE_LIMIT`,
    'yarex/canvases/link.json E_PATH',
    'yarex/conversations/start/turns/x.json E_FIELD',
    `${recordPath(id)} E_ID_MISMATCH`,
    'yarex/records/notes.json E_ID_MISMATCH',
  ]);
  expect(issuesOf(inCommit)).toEqual(issuesOf(inTree));
  expect([...inCommit.records.keys()]).toEqual([record.id]);
  await expect(research.create('card', card('二'))).rejects.toMatchObject({
    code: 'E_FIELD',
    message: '已有元数据存在错误，请先检查。',
  });
});

test('what two versions have in common is the same object, and nobody can change it', async () => {
  const project = await Project.create();
  const research = await project.init();
  const { record, revision: first } = await research.create('card', card('一'));
  await research.create('card', card('二'));
  // Opened a second time, so the contexts do not come from the instance that wrote the cards.
  const again = await project.open();
  const contexts = [first, await again.git.revision(), null].map((revision) =>
    again.context(revision),
  );
  const found = (await Promise.all(contexts)).map(({ records }) => records.get(record.id));
  // A Set compares objects by identity, so equal copies would give a size above one.
  expect(new Set(found).size).toBe(1);
  // Had the record not been found, the empty fallback object would take the title and nothing
  // would be thrown.
  expect(() => Object.assign(found[0]?.body ?? {}, { title: '三' })).toThrow(TypeError);
});

test.each([
  ['records', 'yarex/records', '元数据目录不是普通目录。'],
  ['conversations', 'yarex/conversations', '对话目录不是普通目录。'],
])('a link in place of the folder of %s is not followed', async (_, folder, message) => {
  const project = await Project.create();
  const research = await project.init();
  await mkdir(join(project.directory, 'elsewhere'));
  // The target is resolved from within yarex, so it leads to the existing folder inside the
  // project. What is refused is the link itself, not where it leads.
  await symlink('../elsewhere', join(project.directory, folder));
  await expect(research.context()).rejects.toMatchObject({ code: 'E_PATH', message });
});

test('without a manifest there is no research', async () => {
  const project = await Project.create();
  const research = await project.init();
  const manifest = join(project.directory, 'yarex/manifest.json');
  // The file can be parsed but is no valid manifest, so its own issue travels with the error. Once
  // the file is gone, the same code is expected.
  await project.write('yarex/manifest.json', '{}');
  await expect(research.context()).rejects.toMatchObject({
    code: 'E_FIELD',
    message: '仓库清单缺失或损坏，未将它视为空研究。',
    issues: [{ code: 'E_FIELD', path: 'yarex/manifest.json' }],
  });
  await rm(manifest);
  await expect(research.context()).rejects.toMatchObject({ code: 'E_FIELD' });
});
