const writing: { readonly [preference: string]: string } = {
  en: '新建研究卡片、下一步、实验任务书与报告默认使用英文。',
  zh: '新建研究卡片、下一步、实验任务书与报告默认使用中文。',
};

/**
 * What every prompt says about languages: the one that a research is written in is a matter of its
 * own, apart from the interface, the conversation and the papers that it reads.
 */
export function researchLanguageRule(preference = 'auto'): string {
  return [
    '语言规则：回复优先遵循用户本轮明确指定的语言，否则沿用当前对话的交流语言；不要根据论文、引文或代码的语言判断用户的交流语言。',
    (Object.hasOwn(writing, preference) && writing[preference]) ||
      '新建研究内容优先沿用项目已有内容的语言；项目尚无内容时沿用用户当前交流的语言。',
    '用户对本轮输出的明确要求优先。文稿遵循用户指定的写作语言或已有文稿语言。界面语言不决定研究语言。保留论文原题、逐字引文、代码、协议英文代码、原始日志和历史消息；不要仅因语言偏好变化改写既有研究内容。',
  ].join('');
}
