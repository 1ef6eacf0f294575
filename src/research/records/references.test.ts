/*
 * Exercises `buildReferences` and `checkQuote` against a real research opened by the fixture. The
 * cases cover the role and key a citation gets, the refusal of cycles and of foreign plans, and
 * the lookup of quoted passages in plain files, papers and folders. Refusals are matched by a part
 * of their message, so rewording one breaks its test.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { openResearch } from './references/fixture.ts';
import { buildReferences, checkQuote } from './references.ts';

let opened: Awaited<ReturnType<typeof openResearch>>;
// Each test saves records of its own, so it starts from a new research.
beforeEach(async () => {
  opened = await openResearch();
});

describe('a card says what it cites', () => {
  test('in the role that suits the thing', async () => {
    const { research, save, saveCard, archive } = opened;
    const material = await save('material', { title: 'M', content: 'content' }, [
      await archive('some words'),
    ]);
    const card = await saveCard('A');
    // The quote differs from the file in case and spacing and is still found, yet it is stored as
    // given. The empty locator leaves no `locator` on the second reference.
    const refs = await buildReferences(research, [
      { id: material.id, locator: { lines: '2-3', quote: 'SOME  words' } },
      { id: card.record, key: 'why', locator: {} },
      { id: material.record, as: 'mention' },
    ]);
    // A version handle and a bare id lead to the same pinned target. The generated number follows
    // the position in the list, hence `ref-3` after a key that was given.
    expect(refs).toEqual([
      {
        key: 'ref-1',
        rel: 'source',
        target: await research.nativeTarget(material.id),
        locator: { lines: { start: 2, end: 3 }, quote: 'SOME  words' },
      },
      { key: 'why', rel: 'basis', target: await research.nativeTarget(card.id) },
      { key: 'ref-3', rel: 'mention', target: await research.nativeTarget(material.id) },
    ]);
    const misquoting = [{ id: material.id, locator: { quote: 'other words' } }];
    await expect(buildReferences(research, misquoting)).rejects.toThrow(
      '原文片段在所引用版本的材料里找不到',
    );
  });

  test('but rests on nothing that rests on itself', async () => {
    const { research, saveCard } = opened;
    const card = await saveCard('A');
    // Builds a chain in which B rests on A and C on B; `id` ends up as C, so the walk needs two
    // steps to get back to A.
    let id = card.id;
    for (const title of ['B', 'C']) {
      id = (await saveCard(title, await buildReferences(research, [{ id }]))).id;
    }
    const cite = (item: object) => buildReferences(research, [item], { self: card.id });
    await expect(cite({ id })).rejects.toThrow('卡片的依据不能形成循环。');
    // The handle differs from the bare id, but the stored record has the card's own id, so this is
    // refused before the walk.
    await expect(cite({ id: card.record })).rejects.toThrow('卡片不能以自身为依据。');
    // A mention is no basis, so the same target passes without a walk.
    expect(await cite({ id, as: 'mention' })).toMatchObject([{ rel: 'mention' }]);
  });

  test('and an experiment keeps its plan, but takes no other', async () => {
    const { research, save } = opened;
    const plan = await save('task', { title: 'T', brief: 'text', purpose: 'test', inputs: [] });
    const target = { kind: 'record', id: plan.id } as const;
    // A plan's target has no revision, because plans are cited as they stand; with a pinned one
    // the kept key would not be matched.
    const kept = [{ key: 'ref-1', rel: 'related', target }];
    const input = [{ id: plan.id, as: 'mention' }];
    const role = 'experiment';
    // The requested `mention` is overruled: in an experiment a plan stays `related`.
    expect(await buildReferences(research, input, { role, kept })).toEqual(kept);
    await expect(buildReferences(research, input, { role })).rejects.toThrow('不挂任务书');
  });
});

test('a passage of a paper has to stand in the text that was made of it', async () => {
  const { research, save, archive } = opened;
  const paper = await save('material', { title: 'P', content: 'content' }, [
    await archive('%PDF', { mediaType: 'application/pdf' }),
  ]);
  const check = (quote: string) => checkQuote(research, paper.id, { quote });
  // No text has been made of the paper yet, so a passage that cannot be looked up passes.
  await check('who knows');
  const original = {
    key: 'original',
    rel: 'derived-from',
    target: await research.nativeTarget(paper.id),
  };
  const derivation = { inputs: ['original'], method: 'pdf-text' };
  // From here on the copy supplies the text of the paper. Its page marker and the breaks inside
  // `so me\nwords` do not keep `some words` from being found.
  const copy = await save('material', { title: 'P.md', content: 'content', derivation }, [
    await archive('<!-- page 1 -->\nso me\nwords'),
    original,
  ]);
  await check('some words');
  await expect(check('who knows')).rejects.toThrow('原文片段在所引用版本的材料里找不到');
  await expect(buildReferences(research, [{ id: copy.id }])).rejects.toThrow(
    '阅读副本不能直接作为出处',
  );
});

test('a passage of a folder needs the path of its file', async () => {
  const { research, save, archive } = opened;
  const directory = { selection: 'all', entries: [{ path: 'a.txt', file: 'file-1' }] };
  const folder = await save('material', { title: 'F', directory }, [
    await archive('some words', { key: 'file-1' }),
  ]);
  const check = (quote: string, path?: string) =>
    checkQuote(research, folder.id, { quote, locator: { path } });
  await check('some words', 'a.txt');
  await expect(check('other words', 'a.txt')).rejects.toThrow('原文片段');
  // Refused before any text is searched, although the passage does stand in the folder's one file.
  await expect(check('some words')).rejects.toThrow('请指定 locator.path');
});
