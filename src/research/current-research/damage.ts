import { codeOf, failure, messageOf } from '#base/failure';
import type { Canvas, Issue, YarexRecord } from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';

/** The document, once it is certain that it has the structure that readers rely on. */
export function assertValid<Document extends YarexRecord | Canvas>(document: Document): Document {
  try {
    return validateFormat(document);
  } catch (error) {
    const issue = { code: codeOf(error) ?? 'E_FIELD', message: messageOf(error) };
    throw damage([{ ...issue, severity: 'error', record: document.id }]);
  }
}

/** The files stay as they are: only whoever edited them knows what they were to say. */
export function damage(issues: readonly Issue[]) {
  return failure('E_FIELD', '研究元数据存在错误，原文件已保留，请先检查。', { issues });
}
