/*
 * Takes files into the project and gives them out again, whole or as a preview. The content type
 * decides how a file comes in: as a raw stream with its name in the query, or as JSON with name
 * and base64. Both ways end in `saveUpload`, whose path the page uses later to ask for the file.
 */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { failure } from '#base/failure';
import { containedFile } from '#core/workfiles/contained-path';
import { previewFile } from '#core/workfiles/preview-file';
import { fileResponse } from '#host/replies';
import { type Call, get, post, Reply } from '#host/router';
import { textsOf } from '#host/texts-of';
import { saveUpload } from '#host/uploads';

/** The files that a user adds to a message. */
export const uploadRoutes = [
  post('/api/uploads', async (call) => {
    // The header is compared as a whole, so a type with parameters behind it takes the JSON way.
    const isStream = call.request.headers['content-type'] === 'application/octet-stream';
    return new Reply(201, await (isStream ? saveStream(call) : saveText(call)));
  }),

  get('/api/uploads/file', async (call) => fileResponse(call.url, await findUpload(call))),

  get('/api/uploads/preview', async (call) => {
    const { name, file } = await findUpload(call);
    return previewFile(name, file);
  }),
];

async function saveStream({ studio, request, url }: Call) {
  const filename = url.searchParams.get('filename');
  if (!filename) throw failure('E_INPUT', '附件需要文件名。');
  const workspace = studio.space.directory;
  const path = await saveUpload({ workspace, filename, input: request });
  // A stream does not tell its size beforehand, so the size is read from the saved file.
  return { path, size: (await stat(join(workspace, path))).size };
}

async function saveText(call: Call) {
  const { filename, base64 } = textsOf(await call.json());
  // An empty `base64` passes and makes an empty file, while an empty name is refused.
  if (!filename || base64 === undefined) {
    throw failure('E_INPUT', '附件需要文件名和原始内容。');
  }
  const input = Buffer.from(base64, 'base64');
  return { path: await saveUpload({ workspace: call.studio.space.directory, filename, input }) };
}

async function findUpload({ studio, url }: Call): Promise<{ name: string; file: string }> {
  const name = url.searchParams.get('path') ?? '';
  // The prefix turns away 'notes.md', but 'uploads/../notes.md' passes here. It is `containedFile`
  // that refuses such a path.
  if (!name.startsWith('uploads/')) throw failure('E_INPUT', '只能读取聊天附件。');
  return { name, file: await containedFile(studio.space.directory, name) };
}
