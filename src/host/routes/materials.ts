/*
 * Serves the original file of a material, either as it is or as a preview. Both routes rely on
 * findOriginal, which goes from the id to the newest version, from there to the record and at last
 * to the stored object, and throws a 404 if a step finds nothing.
 */
import { failure } from '#base/failure';
import { previewFile } from '#core/workfiles/preview-file';
import { fileResponse } from '#host/replies';
import { type Call, get } from '#host/router';
import { isProjected } from '#view/projected-record';

export const materialRoutes = [
  get('/api/materials/:id/file', async (call) => fileResponse(call.url, await findOriginal(call))),

  get('/api/materials/:id/preview', async (call) => {
    const { name, file } = await findOriginal(call);
    return previewFile(name, file);
  }),
];

/** The file of the newest version of a material, also of one that was removed. */
async function findOriginal({ studio, params: { id = '' } }: Call) {
  const { research } = studio.space;
  // Versions are ordered with the newest last. An id of another type gives undefined here, and so
  // ends in the same refusal as an unknown one.
  const newest = research.entity(id, ['material'])?.versions.at(-1);
  const material = newest && (await research.record(newest));
  if (!material || !isProjected(material, 'material')) {
    throw failure('E_INPUT', '材料不存在。', { status: 404 });
  }
  const { name, object } = material.body;
  // A record without an object, such as a web address, skips the lookup. It gets its own message,
  // so that the user can tell a missing file from a missing material.
  const file = object && (await research.objects.find(object));
  if (!file) throw failure('E_INPUT', '这份材料还没有原件。', { status: 404 });
  // An empty name gives way to the id, so a preview has something to be called by.
  return { name: name || id, file };
}
