/*
 * Tests cards that cite what a user said. Messages are written straight to the repository, then a
 * card quotes some words, and the tests check the material that holds them or the refusal when no
 * user message contains them.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import { ResearchProject } from '#research/fixture';
import type { YarexResearch } from '#research/yarex-research';

const lin = { kind: 'human', name: '林' } as const;

let research: YarexResearch;
beforeEach(async () => {
  const project = await ResearchProject.create();
  research = await project.openResearch();
});

/**
 * The time matters where several messages hold the same words, and the role decides whether they
 * count as a user's.
 */
const say = (text: string, { author = lin, role = 'user', time = '2026-01-01T00:00:00Z' } = {}) =>
  research.repository.write({ type: 'sylvent.message', author, time, body: { role, text } });
const quote = (said: string) => research.addCard({ content: '一', refs: [{ said }] });

describe("a card that cites a user's own words", () => {
  test('leads to a material that holds them, and there is one for all cards', async () => {
    await say('我认为\n甲 导致乙。');
    // Both messages hold the words, the first with a space inside them. The later one is expected
    // as the source, hence the February date below.
    await say('再说一遍：甲导致乙', { time: '2026-02-01T00:00:00Z' });
    const { refs } = await quote(' 甲导致乙 ');
    expect(refs).toMatchObject([{ said: true, speaker: '林', quote: '甲导致乙' }]);
    const record = research.context.records.get(refs?.[0]?.id ?? '');
    expect(record).toMatchObject({
      attribution: [{ kind: 'human', name: '林', role: 'author' }],
      body: { title: '林的原话', origin: { speaker: '林', reportedAt: '2026-02-01T00:00:00Z' } },
    });
    expect((await quote('甲导致乙')).refs?.[0]?.id).toBe(record?.id);
    // Two cards and nothing else: the shared material does not appear as a node.
    expect((await research.board()).nodes).toHaveLength(2);
  });

  test('finds them also at the end of a very long message', async () => {
    // The filler is 600,000 characters long, so a search that stops early would miss the words.
    await say(`${'数据 '.repeat(200_000)}结论是甲导致乙`);
    expect((await quote('甲导致乙')).refs).toMatchObject([{ quote: '甲导致乙' }]);
  });

  // The soft hyphen has a length of 1 but no letter, so counting characters alone would let it
  // pass; 1001 is one more than the limit.
  test.each([
    ['that nobody said', '甲导致丙', '这段原话不在用户的发言里，未写入研究。'],
    ['that only the host said', '欢迎', '这段原话不在用户的发言里，未写入研究。'],
    ['without a letter', '\u00ad', '用户原话需要 1～1000 字。'],
    ['longer than a quote', '甲'.repeat(1001), '用户原话需要 1～1000 字。'],
  ])('never holds words %s', async (_, said, message) => {
    await say('甲导致乙');
    // The greeting is on record, but in the role of the host, which does not make it quotable.
    await say('欢迎', { role: 'host' });
    await expect(quote(said)).rejects.toThrow(message);
  });
});
