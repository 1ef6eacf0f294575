import { failure } from '#base/failure';

/** What a message asks for when it was sent by a button, with the title that it shows. */
export const operationTitles = {
  'draft-task': '拟定任务书',
  'draft-source': '拟定复现方案',
  'import-paper': '整理论文',
  'continue-paper': '继续整理论文',
  'audit-code': '核对论文与代码',
  'import-project': '导入已有项目',
  'next-step': '继续讨论',
  critique: '审视猜想',
  summary: '整理研究概述',
  'draft-manuscript': '起草论文初稿',
  'sync-manuscript': '同步研究进展',
  'review-results': '解读实验结果',
} as const;

export type OperationKind = keyof typeof operationTitles;

export interface ChatOperation {
  readonly kind: OperationKind;
  /** Only of `next-step`. */
  readonly title?: string;
  /** Only of `sync-manuscript`. */
  readonly selectedIds?: readonly string[];
}

/** The operation that a new message carries, checked; null when it carries none. */
export function normalizeOperation(value: unknown): ChatOperation | null {
  if (value === null || value === undefined) return null;
  const { kind, title, selectedIds } = Object(value) as Record<string, unknown>;
  if (Array.isArray(value) || !isOperationKind(kind)) throw refusal('操作类型无效。');
  if (title !== undefined && !(kind === 'next-step' && isShortText(title, 160))) {
    throw refusal('操作名称无效。');
  }
  if (selectedIds !== undefined && !(kind === 'sync-manuscript' && isSelection(selectedIds))) {
    throw refusal('操作参数无效。');
  }
  return {
    kind,
    ...(title !== undefined && { title: title.trim() }),
    ...(selectedIds !== undefined && {
      selectedIds: [...new Set(selectedIds.map((id) => id.trim()))],
    }),
  };
}

export interface OperatedMessage {
  readonly request: string;
  readonly focusIds?: readonly string[];
  /** Absent in messages from before operations were stored. */
  readonly operation?: unknown;
}

/** The operation to show for a message; null shows the message's own text. */
export function messageOperation(run: OperatedMessage): (ChatOperation & { title: string }) | null {
  const operation = run.operation === undefined ? recognizeOperation(run) : readOperation(run);
  return operation && { title: operationTitles[operation.kind], ...operation };
}

export function isDraftOperation(operation: ChatOperation | null | undefined): boolean {
  return operation?.kind === 'draft-task' || operation?.kind === 'draft-source';
}

export const draftTaskRequest = '为这张实验卡片拟一份任务书草案，先不启动。';
export const draftSourceRequest =
  '为这张来源实验卡片拟来源方案：严格按来源的做法写任务书，先不启动。';
export const continuePaperRequest =
  '继续整理这篇论文已保存的阅读记录，优先处理未完成内容与待核项。';
/** Earlier words of `draftTaskRequest`, which stored messages still have. */
const legacyDraftTaskRequest =
  '把这张实验卡片拟成任务书草案并关联到卡片，先不启动；缺的算力或资料写进启动前还缺。';

export const critiqueRequest = `判断当前聚焦的猜想值不值得继续做。
1. 先用 search_papers 找出三到五篇最接近的已发表工作，逐篇说明它与这个猜想在对象、方法、场景或结论上有什么不同。猜想来自导入的论文时，不要拿那篇论文本身来比，改找后来验证、复现或反驳它的工作。
2. 再指出最多两个致命问题，每个给一条补救办法。致命问题指：已经有人做过、判据分不出差别、混杂因素排除不了、数据或算力拿不到。
3. 最后给出结论：值得做、改后再做或换方向，并说明理由。把结论写成猜想下的一张判断卡片，以找到的论文为依据。先不拟任务书。`;

export const auditPaperCodeRequest = `对照项目里的论文与代码做一次静态核对，不启动任何训练实验。
1. 逐项核对核心公式、损失函数、模型结构、论文没有写明的默认技巧、超参数、数据预处理和评测协议。
2. 一致的地方不建卡片。每处真实的不一致或缺失的模块写成一张卡片，category 为 "code-audit"，同时引用论文页的原句和代码文件的行号，挂在它涉及的论断或来源实验下，并建议一个最小的验证办法。`;

/** The text of a request, and the files named by the line that ends it. */
export function splitChatAttachments(text: string): { text: string; files: string[] } {
  const line = /附上文件：((?:`[^`]+`、)*`[^`]+`)\s*$/.exec(text);
  if (!line) return { text, files: [] };
  return {
    text: text.slice(0, line.index).replace(/(?<!\n)\n+$/, ''),
    files: Array.from(line[1]?.matchAll(/`([^`]+)`/g) ?? [], ([, file = '']) => file),
  };
}

/** A record or a file that a turn changed. */
interface ChatChange {
  readonly kind?: string;
  readonly id?: string;
  readonly path?: string;
  readonly title?: string;
  readonly change?: string;
}

/** One entry for each record or file: the last, which still says whether the turn added it. */
export function mergeChatChanges<Change extends ChatChange>(changes: Iterable<Change>): Change[] {
  const merged = new Map<string, Change>();
  for (const change of changes) {
    const key = `${change.kind}:${change.id ?? change.path}`;
    const isNew = merged.get(key)?.change === 'add' && change.change === 'edit';
    merged.set(key, isNew ? { ...change, change: 'add' } : change);
  }
  return [...merged.values()];
}

/** Findings first, the pages of papers last. */
export function orderChatChanges<Item extends ChatChange, File extends ChatChange>(
  records: readonly Item[],
  files: readonly File[],
): (Item | File)[] {
  const [findings, materials] = split(records, isMaterial);
  const [documents, pages] = split(files, isPageImage);
  return [...findings, ...documents, ...materials, ...pages];
}

/** The three that stand for all: among them a record and a file where there are both. */
export function firstChatChanges<Item extends ChatChange, File extends ChatChange>(
  records: readonly Item[],
  files: readonly File[],
): (Item | File)[] {
  const ordered = split(records, isMaterial).flat();
  const preferred = [...ordered.slice(0, 2), ...files.slice(0, 1), ...ordered, ...files];
  return [...new Set(preferred)].slice(0, 3);
}

function isOperationKind(kind: unknown): kind is OperationKind {
  return typeof kind === 'string' && Object.hasOwn(operationTitles, kind);
}

function isShortText(value: unknown, limit: number): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= limit;
}

function isSelection(value: unknown): value is string[] {
  return Array.isArray(value) && value.length <= 200 && value.every((id) => isShortText(id, 120));
}

function readOperation({ operation }: OperatedMessage): ChatOperation | null {
  try {
    return normalizeOperation(operation);
  } catch {
    return null; // of an older or newer release
  }
}

function recognizeOperation({ request, focusIds = [] }: OperatedMessage): ChatOperation | null {
  const { text, files } = splitChatAttachments(request);
  const isPapers = files.length > 0 && files.every((file) => /\.pdf$/i.test(file));
  if (isPapers && !text.trim()) return { kind: 'import-paper' };
  if (focusIds.length === 0) return null;
  if (request === continuePaperRequest) return { kind: 'continue-paper' };
  const isDraft = request === draftTaskRequest || request === legacyDraftTaskRequest;
  return isDraft ? { kind: 'draft-task' } : null;
}

function isMaterial({ kind }: ChatChange): boolean {
  return kind === 'material';
}

/** A page of a paper as an image, named `page-12.png`. */
function isPageImage({ title, path }: ChatChange): boolean {
  return /^page-\d+\.(?:png|jpe?g|webp)$/i.test(title || (path?.split('/').at(-1) ?? ''));
}

/** The items that are not of a kind, then those that are. */
function split<Item>(items: readonly Item[], isKind: (item: Item) => boolean): [Item[], Item[]] {
  return [items.filter((item) => !isKind(item)), items.filter(isKind)];
}

function refusal(message: string) {
  return failure('E_INPUT', message);
}
