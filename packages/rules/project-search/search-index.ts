import { messageOperation, type OperatedMessage } from '#rules/chat-operations';
import { type SearchText, toSearchText } from './search-text.ts';

/** What is searched: the state that a workbench page holds. */
export interface SearchedState {
  readonly nodes: readonly (Titled & { readonly content?: string })[];
  readonly conversations: readonly Titled[];
  readonly runs: readonly SearchedRun[];
  readonly experiments: readonly SearchedExperiment[];
}

interface Titled {
  readonly id: string;
  readonly title?: string;
  readonly createdAt?: string;
  readonly updatedAt?: string;
}

interface SearchedRun extends OperatedMessage {
  readonly id: string;
  /** `start` when absent. */
  readonly conversation?: string;
  readonly messages?: readonly { readonly text?: string }[];
  readonly summary?: string;
  readonly createdAt?: string;
}

interface SearchedExperiment extends Titled {
  readonly brief?: string;
  readonly criteria?: string;
  readonly archivedAt?: string | null;
}

export type SearchIndex = Readonly<
  Record<'cards' | 'titles' | 'turns' | 'experiments', readonly SearchDocument[]>
>;

export interface SearchDocument extends SearchText {
  readonly result: SearchResult;
  /** The title in lower case, where it counts. */
  readonly head: string;
}

export interface SearchResult {
  readonly type: 'card' | 'conversation' | 'turn' | 'experiment' | 'external';
  readonly id: string;
  readonly title: string;
  readonly time?: string;
  readonly node?: string;
  readonly conversation?: string;
  readonly experiment?: string;
  readonly message?: string;
}

export function indexProject(state: SearchedState): SearchIndex {
  const titles = state.conversations.map(({ id, title, updatedAt: time }) =>
    toDocument({ type: 'conversation', id, title: title || '新对话', time }),
  );
  const titleOf = new Map(titles.map(({ result }) => [result.id, result.title]));
  return {
    titles,
    cards: state.nodes.map(({ id, title, content, createdAt, updatedAt }) => {
      const time = updatedAt || createdAt;
      return toDocument(
        { type: 'card', id, node: id, title: title || '未命名卡片', time },
        content,
      );
    }),
    turns: state.runs.flatMap((run) => {
      const { id, conversation = 'start', createdAt: time, messages = [], summary } = run;
      const title = titleOf.get(conversation);
      if (title === undefined) return [];
      const request = messageOperation(run)?.title ?? run.request;
      const body = [request, ...messages.map(({ text }) => text), summary];
      // Found by what was said: its title is that of the whole conversation.
      return { ...toDocument({ type: 'turn', id, conversation, title, time }, ...body), head: '' };
    }),
    experiments: state.experiments
      .filter(({ archivedAt }) => !archivedAt)
      .map(({ id, title, brief, criteria, createdAt, updatedAt }) => {
        const time = updatedAt || createdAt;
        const result = { type: 'experiment', id, experiment: id, time } as const;
        return toDocument({ ...result, title: title || '未命名实验' }, brief, criteria);
      }),
  };
}

function toDocument(result: SearchResult, ...body: (string | undefined)[]): SearchDocument {
  return { result, head: result.title.toLowerCase(), ...toSearchText(body) };
}
