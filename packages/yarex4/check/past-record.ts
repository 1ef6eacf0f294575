import { failure, pathsValid } from '#yarex4/format';
import { linkedKeys } from '#yarex4/linked-keys';
import { isType, type YarexRecord } from '#yarex4/types';
import { fieldKeys } from './body-fields.ts';

/**
 * Asserts that a record read from a commit is whole in itself. What it says about science is not
 * judged again: that needs what was known then.
 */
export function assertWhole(record: YarexRecord): void {
  const roles = new Map(record.refs.map(({ key, rel }) => [key, rel]));
  if (roles.size < record.refs.length) throw failure('E_REF_KEY', '历史对象的引用 key 重复。');
  if (!linkedKeys(record).every((key) => roles.has(key))) {
    throw failure('E_REF_KEY', '历史对象正文链接没有对应引用。');
  }
  const wrong = fieldKeys(record).find(({ key, roles: allowed }) => {
    const role = roles.get(key);
    return role === undefined || !allowed.includes(role);
  });
  if (wrong) throw failure('E_REF_KEY', `历史对象字段未指向正确作用的引用：${wrong.key}`);
  if (isType(record, 'material')) pathsValid(record.body.directory?.entries ?? []);
  if (isType(record, 'execution')) {
    const { inputs, inputFiles = [], outputs } = record.body;
    const listed = new Set(inputs);
    pathsValid(outputs);
    if (!inputFiles.every(({ file }) => listed.has(file))) {
      throw failure('E_PROVENANCE', '历史执行文件不在实际输入列表中。');
    }
  }
}
