/** A tool as the agent offers it; those of a server stand together in a namespace. */
export interface ResponsesTool {
  readonly type: string;
  readonly name: string;
  readonly description?: string;
  readonly parameters?: object;
  readonly tools?: readonly ResponsesTool[];
}

export interface ChatTool {
  readonly type: 'function';
  readonly function: {
    readonly name: string;
    readonly description: string;
    readonly parameters: object;
  };
}

/** Between a namespace and its tool, in the one name that a chat service knows. */
const separator = '__';

/** Tools that the agent's own vendor runs are left out: no other service has them. */
export function chatTools(tools: readonly ResponsesTool[]) {
  const namespaces = tools.filter(({ type }) => type === 'namespace');
  const flat = tools.flatMap((tool) => (tool.type === 'namespace' ? toolsInside(tool) : tool));
  return {
    tools: flat.flatMap((tool) => chatTool(tool) ?? []),
    /** Those that take free text. */
    custom: new Set(flat.flatMap(({ type, name }) => (type === 'custom' ? name : []))),
    namespaces: namespaces.map(({ name }) => name),
  };
}

export function flatName({ namespace, name }: { namespace?: string; name: string }): string {
  return namespace ? namespace + separator + name : name;
}

export function splitName(name: string, namespaces: readonly string[]) {
  const namespace = namespaces.find((start) => name.startsWith(start + separator));
  return namespace
    ? { namespace, name: name.slice(namespace.length + separator.length) }
    : { name };
}

function toolsInside({ name: namespace, tools = [] }: ResponsesTool): ResponsesTool[] {
  return tools.map((tool) => ({ ...tool, name: flatName({ namespace, name: tool.name }) }));
}

function chatTool({ type, name, description = '', parameters }: ResponsesTool): ChatTool | null {
  if (type === 'function') {
    const anything = { type: 'object', properties: {} };
    return {
      type: 'function',
      function: { name, description, parameters: parameters ?? anything },
    };
  }
  if (type !== 'custom') return null;
  return {
    type: 'function',
    function: {
      name,
      description: `${description}\n\n把完整输入原样放进 input 字段。`.trim(),
      parameters: {
        type: 'object',
        properties: { input: { type: 'string' } },
        required: ['input'],
      },
    },
  };
}
