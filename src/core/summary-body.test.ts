/*
 * Checks what is kept of a summary and the message for each thing refused. Blank optional parts
 * vanish without complaint, while a blank text or a wrong chip stops the whole.
 */
import { describe, expect, test } from 'vitest';
import { summaryBody } from './summary-body.ts';

const chip = { kind: 'arxiv', label: ' 2401.1 ' };

describe('a research summary', () => {
  test('is kept trimmed, without what is blank', () => {
    const chips = [
      { ...chip, url: ' https://arxiv.org ' },
      { ...chip, url: ' ' },
    ];
    // The blank subtitle goes, and the chip with a blank link stays without it.
    expect(summaryBody({ content: ' Text\n', title: ' T ', subtitle: ' ', chips })).toEqual({
      content: 'Text',
      title: 'T',
      chips: [
        { kind: 'arxiv', label: '2401.1', url: 'https://arxiv.org' },
        { kind: 'arxiv', label: '2401.1' },
      ],
    });
    // An empty list counts as no chips.
    expect(summaryBody({ content: 'Text', chips: [] })).toEqual({ content: 'Text' });
  });

  test.each<[string, unknown, string]>([
    ['nothing at all', undefined, '请写下研究概述正文。'],
    ['a blank text', { content: ' ' }, '请写下研究概述正文。'],
    ['nine chips', chips(Array(9).fill(chip)), '顶部标签需要是不超过 8 项的数组。'],
    [
      'a chip of an unknown kind',
      chips([{ ...chip, kind: 'x' }]),
      '顶部标签需要指明有效的类型与文字。',
    ],
    ['a chip without words', chips([{ kind: 'date' }]), '顶部标签需要指明有效的类型与文字。'],
    [
      'an unsafe link',
      chips([{ ...chip, url: 'http://arxiv.org' }]),
      '顶部标签的外链只接受 https:// 地址。',
    ],
  ])('is refused with %s', (_, input, message) => {
    expect(() => summaryBody(input)).toThrow(message);
  });
});

/**
 * The text is valid, so a refusal can only come from the chips. The table above calls this while
 * the tests are collected, which works because function declarations are hoisted.
 */
function chips(list: unknown[]) {
  return { content: 'Text', chips: list };
}
