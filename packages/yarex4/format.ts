/*
 * Defines the textual rules of the stored format: which identifiers, digests and format names are
 * valid, how a document is serialized, and where it lies. The path builders test their identifier
 * against a pattern before putting it into a path, and throw a coded failure otherwise. File paths
 * pass through `relativePath` first, and `workspaceRelativePath` and `pathsValid` add their own
 * conditions to it. Nothing here touches the disk or keeps state between calls.
 */
import { byteOrder } from '#base/byte-order';
import { failure } from '#base/failure';

export { byteOrder, failure };

/**
 * Lower case only, version 4 or 7, variant 8 to b. It has no anchors, so that it can be built into
 * the larger patterns below.
 */
const uuidForm = '[0-9a-f]{8}-[0-9a-f]{4}-[47][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}';

export const uuid = new RegExp(`^${uuidForm}$`);
export const conversationIdPattern = new RegExp(`^(?:start|[0-9a-f]{64}|${uuidForm})$`);
/**
 * Unlike a conversation, a turn cannot be called `start`.
 */
export const turnIdPattern = new RegExp(`^(?:[0-9a-f]{64}|${uuidForm})$`);
export const revisionPattern = /^git:(?:sha1:[0-9a-f]{40}|sha256:[0-9a-f]{64})$/;
export const digestPattern = /^sha256:[0-9a-f]{64}$/;

export const repositoryFormats: ReadonlySet<string> = new Set([
  'yarex.repository/4',
  'yarex.repository/4.1',
]);
export const recordFormats: ReadonlySet<string> = new Set(['yarex.record/4', 'yarex.record/4.1']);
export const canvasFormats: ReadonlySet<string> = new Set(['yarex.canvas/4', 'yarex.canvas/4.1']);

export const isRepositoryFormat = (format: string) => repositoryFormats.has(format);
export const isRecordFormat = (format: string) => recordFormats.has(format);
export const isCanvasFormat = (format: string) => canvasFormats.has(format);
export const isConversationFormat = (format: string) => format === 'yarex.conversation/4.1';
export const isTurnFormat = (format: string) => format === 'yarex.turn/4.1';

export const standardTypes = [
  'material',
  'card',
  'relation',
  'task',
  'execution',
  'observation',
  'assessment',
] as const;

/** The text in which a document is stored. */
export function json(value: unknown): string {
  // Members keep the order of the object, so the same data built in another order gives other
  // bytes.
  return `${JSON.stringify(value, null, 2)}\n`;
}

/** No segment is empty, `.` or `..`. */
export const relativePathPattern = /^(?!(?:[^\\\0]*\/)?\.{0,2}(?:\/|$))[^\\\0]+$/;

export function relativePath(value: unknown): string {
  if (typeof value === 'string' && relativePathPattern.test(value)) return value;
  throw failure('E_PATH', `路径必须为不含跳转的相对路径：${value}`);
}

/** The folders in which no file is the user's own. */
export const closedFolderPattern = /^(?:\.git|\.sylvent|yarex)(?:\/|$)/;
/** What Windows or macOS takes for a folder of git: files written there can run as its hooks. */
const gitFolderPattern = /(?:^|\/)(?:\.git|git~1)[ .]*(?:[:/]|$)/i;

export function workspaceRelativePath(value: unknown): string {
  const path = relativePath(value);
  // The first pattern is tied to the start and heeds case; the second finds a git folder at any
  // depth, so `sub/.git./config` is refused too.
  if (!closedFolderPattern.test(path) && !gitFolderPattern.test(path)) return path;
  throw failure('E_PATH', `工作区文件不得位于协议或本机私有目录内：${path}`);
}

/** Asserts that a list of files is sorted, names none twice and none below another. */
export function pathsValid<Item>(items: readonly Item[], field = 'path' as keyof Item): void {
  // Holds whole paths of earlier items, not their folders, so that `a/b` and `a/c` can stand
  // together.
  const seen = new Set<string>();
  // Sorts before every path, since `relativePath` has refused the empty one.
  let previous = '';
  for (const item of items) {
    const path = relativePath(item[field]);
    // Zero means the same path twice.
    if (byteOrder(previous, path) >= 0) {
      throw failure('E_PATH', '文件路径须唯一并按 UTF-8 字节序排列。');
    }
    // Tries each folder above the path: for `x/a/b/c` these are `x`, `x/a` and `x/a/b`. One pass
    // is enough, because a prefix sorts before whatever continues it, so a file `x/a` is already
    // in `seen`.
    for (let end = path.indexOf('/'); end >= 0; end = path.indexOf('/', end + 1)) {
      if (seen.has(path.slice(0, end))) throw failure('E_PATH', `文件与目录路径冲突：${path}`);
    }
    seen.add(path);
    previous = path;
  }
}

/** The tag that keeps git from ever collecting a cited commit. */
export function pinName(revision: string): string {
  if (!revisionPattern.test(revision)) {
    throw failure('E_GIT_TARGET', '需要完整的 Git 提交标识。');
  }
  // Each call replaces only the first match: `git:sha1:…` becomes `refs/tags/yarex/pin/sha1:…`,
  // then the remaining colon becomes a slash.
  return revision.replace('git:', 'refs/tags/yarex/pin/').replace(':', '/');
}

export function recordPath(id: string): string {
  return `yarex/records/${fullUuid(id)}.json`;
}

export function canvasPath(id: string): string {
  return `yarex/canvases/${fullUuid(id)}.json`;
}

/**
 * The pattern admits no slash or dot, so an identifier cannot lead to another folder.
 */
function fullUuid(id: string): string {
  if (!uuid.test(id)) throw failure('E_ID_MISMATCH', '需要完整的小写 UUID。');
  return id;
}

export function conversationPath(id: string): string {
  if (!conversationIdPattern.test(id)) throw failure('E_ID_MISMATCH', '对话编号不合法。');
  return `yarex/conversations/${id}/conversation.json`;
}

export function turnPath(conversation: string, turn: string): string {
  if (!conversationIdPattern.test(conversation) || !turnIdPattern.test(turn)) {
    throw failure('E_ID_MISMATCH', '对话或轮次编号不合法。');
  }
  return `yarex/conversations/${conversation}/turns/${turn}.json`;
}

/** Where repositories of format 4 keep a copy of a file. */
export function assetPath(digest: string): string {
  if (!digestPattern.test(digest)) throw failure('E_FIELD', '文件摘要必须为 SHA-256。');
  const hash = digest.slice('sha256:'.length);
  // The first two digits make a folder, so a hash `abab…` lies at `yarex/assets/ab/abab…`.
  return `yarex/assets/${hash.slice(0, 2)}/${hash}`;
}
