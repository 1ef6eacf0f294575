/*
 * Adds at most one finding for a canvas, since judging stops at the first fault. An unsupported
 * format is reported without a look at the fields. Otherwise the fields are validated, then the
 * objects and relations are looked up among the records, and whatever is thrown on the way becomes
 * a structure issue with the canvas path.
 */
import { canvasPath, failure, isCanvasFormat, isRecordFormat } from '#yarex4/format';
import {
  type Canvas,
  type Context,
  isType,
  type RelationBody,
  type YarexRecord,
} from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import { describe, type Findings } from './findings.ts';

/** Judges a canvas: it shows records that exist, and relations between records that it shows. */
export function checkCanvas(
  canvas: Canvas,
  { findings, records }: { findings: Findings; records: Context['records'] },
): void {
  const path = canvasPath(canvas.id);
  if (!isCanvasFormat(canvas.format)) {
    findings.add('format', { code: 'U_FORMAT', message: '尚不支持的画布格式，保留原样。', path });
    return;
  }
  try {
    assertCanvas(validateFormat(canvas), records);
  } catch (error) {
    findings.add('structure', { ...describe(error, { code: 'E_FIELD' }), path });
  }
}

function assertCanvas({ objects, relations = [] }: Canvas, records: Context['records']): void {
  const shown = new Set(objects.map(({ id }) => id));
  if (shown.size < objects.length) throw failure('E_ID_MISMATCH', '画布对象重复。');
  for (const id of shown) {
    const record = records.get(id);
    if (record && !isType(record, 'relation')) continue;
    throw failure('E_REF_TYPE', '画布节点不是存在的普通对象。');
  }
  for (const id of relations) {
    const relation = records.get(id);
    if (!isType(relation, 'relation')) throw failure('E_REF_TYPE', '画布引用的关系不存在。');
    // A relation in an unsupported format only has to exist, because its ends cannot be read
    // reliably.
    if (isRecordFormat(relation.format) && !joins(validateFormat(relation), shown)) {
      throw failure('E_REF_TYPE', '画布关系的端点没有列入对象成员。');
    }
  }
}

function joins(
  { refs, body }: YarexRecord<'relation', RelationBody>,
  shown: ReadonlySet<string>,
): boolean {
  return [body.from, body.to].every((end) => {
    // If a key occurs twice, the last reference counts. An end without a reference, or one that
    // points to a file, makes the relation unfit for the canvas.
    const target = refs.findLast(({ key }) => key === end)?.target;
    return target?.kind === 'record' && shown.has(target.id);
  });
}
