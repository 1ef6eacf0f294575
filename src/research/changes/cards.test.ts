/*
 * Exercises cards through the research interface, on a new project for each test, and compares
 * what callers get back with what was written. Commit counts show whether an operation stored
 * anything and in how many steps. The later groups follow a status through changes of the card: it
 * may be proven again, stay as it was, or fall back to untested, depending on what was changed.
 */
import { randomUUID } from 'node:crypto';
import { beforeEach, describe, expect, test } from 'vitest';
import { ResearchProject } from '#research/fixture';
import type { YarexResearch } from '#research/yarex-research';
import type { CardNode } from '#view/board';

let project: ResearchProject;
let research: YarexResearch;
beforeEach(async () => {
  project = await ResearchProject.create();
  research = await project.openResearch();
});

/**
 * Counts the commits that lead to HEAD, so two equal counts mean that nothing was committed in
 * between.
 */
const countCommits = async () => Number(await project.type('rev-list', '--count', 'HEAD'));

/** A paper that is known only by its address. */
async function addPaper(title: string): Promise<string> {
  const body = { title, origin: { kind: 'web', uri: `https://papers.invalid/${title}` } };
  // Saved directly as a record, with no file behind it.
  const record = { format: 'yarex.record/4.1', id: randomUUID(), type: 'material', refs: [], body };
  return (await research.mutate(() => research.saveRecord(record))).id;
}

describe('a new card', () => {
  test('is named by its first line, hangs below another and is led to by relations', async () => {
    const question = await research.addCard({ content: '甲导致乙吗？\n还是相反？' });
    const card = await research.addCard({
      content: `回答 [问题](qel:${question.id})`,
      title: ' 是 ',
      parentId: question.id,
      from: [question.id],
    });
    // Only the first line of the text becomes the title; the importance was not given and is 3.
    expect(question).toMatchObject({ title: '甲导致乙吗？', importance: 3, relations: [] });
    // The given title is trimmed. The link in the text shows up as a mention, while the parent has
    // a field of its own and is not among the references.
    expect(card).toMatchObject({
      title: '是',
      parent: question.id,
      refs: [{ id: question.id, as: 'mention' }],
    });
    // `from` makes an edge that starts at the question and ends at the new card, apart from the
    // parent.
    const [edge] = await research.read((view) => view.edges());
    expect(edge).toMatchObject({ from: question.id, to: card.id, label: '引出', type: 'raises' });
    expect(card.relations).toEqual([edge?.id]);
  });

  test.each([
    ['without a text', { content: ' ' }, '请写下卡片内容。'],
    ['with the fields of old', { content: '一', sourceId: 'a' }, '请改用 refs'],
    ['led to by something unknown', { content: '一', from: [randomUUID()] }, '对象不存在'],
  ])('%s is refused, and nothing is written', async (_, input, message) => {
    // The unknown id in the last row is well formed and fails only because no record has it. The
    // count must stay the same there too, so the card may not be saved before its relations are
    // checked.
    const before = await countCommits();
    await expect(research.addCard(input)).rejects.toThrow(message);
    expect(await countCommits()).toBe(before);
  });
});

describe('a hypothesis', () => {
  const claim = { role: 'hypothesis', title: '引理', content: '每个甲都是乙' } as const;

  test('is proven by its sources, and again after it changed', async () => {
    // The page is what lets this source count as a proof; the next test leaves it out and is
    // refused.
    const refs = [{ id: await addPaper('a'), locator: { page: 3 } }];
    // Taken after the paper was saved, so the three commits belong to the card alone. The change
    // below takes three more.
    const before = await countCommits();
    const card = await research.addCard({ ...claim, status: 'proven', refs });
    expect(await countCommits()).toBe(before + 3);
    const changed = await research.updateCard(card.id, { patch: { content: '每个乙都是甲' } });
    expect(await countCommits()).toBe(before + 6);
    const [proof] = changed.assessments ?? [];
    expect([card.status, changed.status]).toEqual(['proven', 'proven']);
    expect(proof).toMatchObject({ method: 'proof', conclusion: 'supports' });
    // A proof of the old text does not carry over: the changed card stays proven by a new
    // assessment.
    expect(proof?.id).not.toBe(card.assessments?.[0]?.id);
  });

  test('stays untested when no source says where the proof is', async () => {
    const refs = [{ id: await addPaper('a') }];
    await expect(research.addCard({ ...claim, status: 'proven', refs })).rejects.toThrow(
      '已证明需要固定引用证明材料并给出位置；卡片保留待检验。',
    );
    // Unlike the refusals above, this one keeps the card: the call fails, but the card is there
    // and untested.
    const { nodes } = await research.board();
    expect(nodes.find(({ title }) => title === '引理')).toMatchObject({ status: 'untested' });
  });
});

describe('a supported hypothesis', () => {
  const claim = { role: 'hypothesis', title: '猜想', content: '甲导致乙' } as const;

  /** With a text that links to its source, and an assessment of it. */
  async function support() {
    // The card cites `a` and the observation comes from `b`. Were both the same, the evidence
    // would only echo the card's own source and the status would not be set.
    const [a, b] = [await addPaper('a'), await addPaper('b')];
    const content = `甲导致乙，见 [甲](qel:${a})`;
    const { id } = await research.addCard({ ...claim, content, refs: [{ id: a }] });
    const seen = { basis: 'declared', summary: '乙', sourceId: b } as const;
    const observationIds = [(await research.addObservation(seen)).id];
    const judgement = { conclusion: 'supports', reasoning: '因为', observationIds } as const;
    const { node } = await research.assess({ cardId: id, ...judgement, status: 'supported' });
    return { id, a, b, node: node as CardNode };
  }

  test('stays so when it gets more sources, or its references back as they are shown', async () => {
    const { id, a, b, node } = await support();
    // `a` moves to second place and `b` is new, but the text must read as before, with its link
    // still leading to `a`.
    const more = await research.updateCard(id, { patch: { refs: [{ id: b }, { id: a }] } });
    expect([more.status, more.content]).toEqual(['supported', node.content]);
    // Gives the references back in the form in which they were shown, including the mentions. This
    // must neither double them nor cost the card its status.
    const refs = more.refs?.map(({ record, as }) => ({ id: record, as }));
    const same = await research.updateCard(id, { patch: { refs } });
    expect([same.status, same.refs]).toEqual(['supported', more.refs]);
  });

  test('may speak of its assessment, which it then rests on no more', async () => {
    const { id, node } = await support();
    const [assessment] = node.assessments ?? [];
    // The link leads to the very assessment that gave the card its status. The change is accepted,
    // but the new text has to be judged again.
    const content = `甲导致乙，见 [评估](qel:${assessment?.id})`;
    const revised = await research.updateCard(id, { patch: { content } });
    expect(revised).toMatchObject({ status: 'untested', content });
  });
});

describe('a revised card', () => {
  test('is not overwritten by somebody who has read an older version', async () => {
    const { id } = await research.addCard({ content: '一' });
    await research.updateCard(id, { patch: { content: '二' }, expectedVersion: 1 });
    // The first change made version 2, so a caller who still expects version 1 is refused.
    await expect(
      research.updateCard(id, { patch: { content: '三' }, expectedVersion: 1 }),
    ).rejects.toThrow('卡片已更新，请重新读取。');
    expect(research.context.records.get(id)?.body.content).toBe('二');
  });

  test('links to the same things after it got other references', async () => {
    const [a, b] = [await addPaper('a'), await addPaper('b')];
    const { id, content } = await research.addCard({
      content: `见 [甲](qel:${a}?page=3)`,
      refs: [{ id: a }],
    });
    // `a` is no longer given as a source, but the text still links to it, so it stays as a
    // mention. The link keeps its page as well.
    const revised = await research.updateCard(id, { patch: { refs: [{ id: b }] } });
    expect(revised.content).toBe(content);
    expect(revised.refs).toMatchObject([
      { id: b, as: 'source' },
      { id: a, as: 'mention' },
    ]);
    // Only the text is changed here: `b` stays, as it was set by the caller, while the mention of
    // `a` goes with its link.
    const unlinked = await research.updateCard(id, { patch: { content: '不再提及' } });
    expect(unlinked.refs).toMatchObject([{ id: b, as: 'source' }]);
  });
});
