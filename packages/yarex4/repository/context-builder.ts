/*
 * Builds a Context file by file, either from nothing or on top of an earlier one. Each path is
 * parsed to find which part it belongs to; remove drops that part with its issues, and add stores
 * a new document or records why it could not. For a changed file remove has to come before add, or
 * an old entry would survive beside the new issue. A damaged file does not stop the rest, but
 * finish throws when no manifest is left.
 */
import { codeOf, failure, messageOf } from '#base/failure';
import { conversationIdPattern, turnIdPattern, uuid } from '#yarex4/format';
import { metadataLimitBytes } from '#yarex4/safe-path';
import type {
  Canvas,
  Context,
  ConversationMeta,
  Issue,
  Manifest,
  Revision,
  Turn,
  YarexRecord,
} from '#yarex4/types';
import { validateFormat } from '#yarex4/validate';
import { ConversationDraft } from './conversation-draft.ts';
import { inFileOrder } from './file-order.ts';
import { parseMetadataPath } from './metadata-paths.ts';

/** Puts the files of a commit together, or those of the working tree on top of a commit. */
export class ContextBuilder {
  #manifest: Manifest | undefined;
  readonly #records: Map<string, YarexRecord>;
  readonly #canvases: Map<string, Canvas>;
  readonly #conversations: ConversationDraft;
  #issues: Issue[];

  constructor(base?: Context) {
    // The maps and the list of issues are copied, so the base keeps its entries, while the
    // documents themselves are shared between both.
    this.#manifest = base?.manifest;
    this.#records = new Map(base?.records);
    this.#canvases = new Map(base?.canvases);
    this.#conversations = new ConversationDraft(base?.conversations);
    this.#issues = [...(base?.issues ?? [])];
  }

  /** Forgets what was read of a file that is gone or changed. */
  remove(path: string): void {
    // Replaces the list instead of editing it, and keeps issues that name another path or none.
    this.#issues = this.#issues.filter((issue) => issue.path !== path);
    // A path that yields neither folder nor conversation is treated as the manifest, so callers
    // must pass metadata paths only.
    const { folder, id = '', conversation, turn } = parseMetadataPath(path) ?? {};
    if (folder === 'records') this.#records.delete(id);
    else if (folder === 'canvases') this.#canvases.delete(id);
    else if (!conversation) this.#manifest = undefined;
    else if (turn) this.#conversations.open(conversation).turns.delete(turn);
    else this.#conversations.open(conversation).meta = null;
  }

  /** Takes in what `read` returns; a file that cannot be read or does not fit becomes an issue. */
  add(path: string, read: () => unknown): void {
    // `read` runs inside the try, so its own errors, such as one for size or syntax, are recorded
    // like those of #accept.
    try {
      this.#accept(path, read());
    } catch (error) {
      const code = codeOf(error) ?? 'E_JSON';
      this.#issues.push({ code, severity: 'error', message: messageOf(error), path });
    }
  }

  finish(revision: Revision | null): Context {
    // The list is handed over without a copy, so a later add on this builder would also show in
    // the finished context.
    const issues = this.#issues;
    if (!this.#manifest) {
      throw failure('E_FIELD', '仓库清单缺失或损坏，未将它视为空研究。', { issues });
    }
    return {
      manifest: this.#manifest,
      records: inFileOrder(this.#records),
      canvases: inFileOrder(this.#canvases),
      conversations: this.#conversations.finish(),
      issues,
      revision,
    };
  }

  #accept(path: string, document: unknown): void {
    const { folder, id, conversation, turn } = parseMetadataPath(path) ?? {};
    // A document that is null has no id and so fails the comparison instead of raising a
    // TypeError.
    if (folder && id) {
      const own = (document as { id?: unknown } | null)?.id;
      assertIds(uuid.test(id) && own === id, '文件名与对象 ID 不符。');
      if (folder === 'records') this.#records.set(id, document as YarexRecord);
      else this.#canvases.set(id, document as Canvas);
    } else if (conversation && turn) {
      // The format is checked first, so a turn file holding null is reported for its format and
      // not for its id.
      const own = validateFormat(document as Turn);
      const fit = turnIdPattern.test(turn) && own.id === turn && own.conversation === conversation;
      assertIds(fit, '轮次文件名与对话或轮次 ID 不符。');
      this.#conversations.open(conversation).turns.set(turn, own);
    } else if (conversation) {
      const own = validateFormat(document as ConversationMeta);
      const fit = conversationIdPattern.test(conversation) && own.id === conversation;
      assertIds(fit, '对话目录名与对话 ID 不符。');
      this.#conversations.open(conversation).meta = own;
    } else {
      this.#manifest = validateFormat(document as Manifest);
    }
  }
}

function assertIds(fit: boolean, message: string): void {
  if (!fit) throw failure('E_ID_MISMATCH', message);
}

/**
 * A size equal to the limit still passes. commitDraft calls this before writing, so that no
 * document is committed that could not be read back.
 */
export function assertReadable(path: string, size: number | bigint): void {
  if (size <= metadataLimitBytes) return;
  throw failure('L_RESOURCE_LIMIT', `元数据超过本实现的 8 MiB 读取预算：${path}`);
}
